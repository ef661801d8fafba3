// The least a program does with the library: link it, and ask what it is.
#include <vorel/product.h>

#include <cstdio>

int main() {
    std::printf("%s %s\n", product_name, version_str);
    return 0;
}
