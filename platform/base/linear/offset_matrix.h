// Matrices whose rows and columns count from anywhere, as numerical methods write them down.
#pragma once
#include <cstddef>
#include <vector>

/// All 0 at first. Elements are m[row][column], within the ranges that it was made for.
class OffsetMatrix {
 public:
    OffsetMatrix(int firstRow, int lastRow, int firstColumn, int lastColumn)
        : m_firstRow(firstRow),
          m_firstColumn(firstColumn),
          m_columns(length(firstColumn, lastColumn)),
          m_values(length(firstRow, lastRow) * m_columns) {}

    template <class Value>
    class Row {
     public:
        Row(Value* values, int firstColumn) : m_values(values), m_firstColumn(firstColumn) {}
        Value& operator[](int column) const { return m_values[column - m_firstColumn]; }

     private:
        Value* m_values;
        int m_firstColumn;
    };
    Row<double> operator[](int row) { return {m_values.data() + offset(row), m_firstColumn}; }
    Row<const double> operator[](int row) const { return {m_values.data() + offset(row), m_firstColumn}; }

 private:
    static size_t length(int first, int last) {
        return last < first ? 0 : static_cast<size_t>(last - first) + 1;
    }
    size_t offset(int row) const { return static_cast<size_t>(row - m_firstRow) * m_columns; }

    int m_firstRow, m_firstColumn;
    size_t m_columns;
    std::vector<double> m_values;
};

inline OffsetMatrix alloc_double_matrix(int firstRow, int lastRow, int firstColumn, int lastColumn) {
    return {firstRow, lastRow, firstColumn, lastColumn};
}

/// The part of a b that lies in these rows and columns, summed over an inner range. All ranges name the first and last index.
template <class A, class B, class Result>
void MO_matrix_rows_product(const A& a, const B& b, const int (&rows)[2], const int (&inner)[2],
                            const int (&columns)[2], Result& result) {
    for (int i = rows[0]; i <= rows[1]; ++i)
        for (int j = columns[0]; j <= columns[1]; ++j) {
            double sum = 0;
            for (int k = inner[0]; k <= inner[1]; ++k) sum += a[i][k] * b[k][j];
            result[i][j] = sum;
        }
}
