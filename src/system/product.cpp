#include "vorel/product.h"
#include "vorel/VoProduct.h"

constinit const char* const product_name = "Quandrel Portiva";
constinit const char* const version_no = "2027";
constinit const char* const version_str = "2027 (33.0.1.430)";
constinit const char* const cutIdentifier = "33.0.1.430";
constinit const char* const username = "SYSTEM";

const char* VoProduct::productName() {
    return product_name;
}
const char* VoProduct::versionNumber() {
    return version_no;
}
const char* VoProduct::productVersion() {
    return version_str;
}
