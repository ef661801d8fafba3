// Files as Open CASCADE reads them.
#pragma once
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <IGESControl_Controller.hxx>
#include <IGESControl_Reader.hxx>
#include <IGESData_IGESEntity.hxx>
#include <IGESData_IGESModel.hxx>
#include <Interface_Static.hxx>
#include <TCollection_HAsciiString.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Shape.hxx>
#include <string>
#include <vector>

namespace iges_tests {

struct Entity {
    int type, form, level;
    bool isBlank;
    int subordinate;
    std::string label;
    std::string name;  ///< the property that has all of it
};

/// Lengths are in centimetres, as in the scene.
class ReadFile {
 public:
    explicit ReadFile(const std::string& path) {
        IGESControl_Controller::Init();
        Interface_Static::SetCVal("xstep.cascade.unit", "CM");
        m_reader.SetReadVisible(false);
        m_isRead = m_reader.ReadFile(path.c_str()) == IFSelect_RetDone;
        if (m_isRead) m_reader.TransferRoots(), m_shape = m_reader.OneShape();
    }
    bool isRead() const { return m_isRead; }
    const TopoDS_Shape& shape() const { return m_shape; }
    int count(TopAbs_ShapeEnum kind) const {
        int count = 0;
        if (!m_shape.IsNull())
            for (TopExp_Explorer each(m_shape, kind); each.More(); each.Next()) ++count;
        return count;
    }
    std::vector<Entity> entities(int type) const {
        std::vector<Entity> found;
        const Handle(IGESData_IGESModel) model = m_reader.IGESModel();
        for (int i = 1; i <= model->NbEntities(); ++i) {
            const Handle(IGESData_IGESEntity) entity = model->Entity(i);
            if (entity->TypeNumber() != type) continue;
            const std::string label = entity->HasShortLabel() ? entity->ShortLabel()->ToCString() : "";
            found.push_back({type, entity->FormNumber(), entity->Level(), entity->BlankStatus() != 0,
                             entity->SubordinateStatus(), label.substr(label.find_last_of(' ') + 1),
                             entity->HasName() ? entity->NameValue()->ToCString() : ""});
        }
        return found;
    }

    /// From a point to the nearest one of the shape.
    double distanceTo(const double* point) const {
        const gp_Pnt place(point[0], point[1], point[2]);
        return BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(place), m_shape).Value();
    }
    /// The lowest and the highest x.
    std::pair<double, double> rangeOfX() const {
        Bnd_Box box;
        BRepBndLib::AddOptimal(m_shape, box, false, false);
        return {box.CornerMin().X(), box.CornerMax().X()};
    }
    double area() const {
        GProp_GProps properties;
        if (!m_shape.IsNull()) BRepGProp::SurfaceProperties(m_shape, properties, 1e-7);
        return properties.Mass();
    }
    double length() const {
        GProp_GProps properties;
        if (!m_shape.IsNull()) BRepGProp::LinearProperties(m_shape, properties);
        return properties.Mass();
    }

 private:
    IGESControl_Reader m_reader;
    TopoDS_Shape m_shape;
    bool m_isRead = false;
};

}  // namespace iges_tests
