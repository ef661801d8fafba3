#include "vorel/product.h"

constinit const char* const product_name = "Quandrel Portiva";
constinit const char* const version_no = "2027";
constinit const char* const version_str = "2027 (33.0.1.430)";
constinit const char* const cutIdentifier = "33.0.1.430";
constinit const char* const username = "SYSTEM";
