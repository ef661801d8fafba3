# Open CASCADE, which tests and benchmarks hold the library against. The library itself needs none of it.
# One after the other: its package looks for what a component needs among those that it has.
find_package(OpenCASCADE REQUIRED COMPONENTS FoundationClasses ModelingData ModelingAlgorithms)
find_package(OpenCASCADE REQUIRED COMPONENTS DataExchange)

# Its package defines macros for every file of the folder; none of its headers needs them here.
set_directory_properties(PROPERTIES COMPILE_DEFINITIONS "")

set(VOREL_RIVAL TKernel TKMath TKG2d TKG3d TKGeomBase TKGeomAlgo TKBRep TKTopAlgo TKPrim TKBO TKOffset TKShHealing TKMesh
                TKFillet TKBool TKIGES TKXSBase)
