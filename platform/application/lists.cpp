/*
 * Allocates and frees VO_List elements, while the VO_ll templates do the linking.
 */
#include "application/lists.h"

VO_List* VO_list_append(VO_List*& list, void* data) {
    auto* element = new VO_List;
    element->data = data;
    return VO_ll_append(list, element);
}

void VO_list_delete(VO_List*& list, VO_List* element) {
    VO_ll_remove(list, element);
    delete element;
}

void VO_list_delete_all(VO_List*& list) {
    while (list) VO_list_delete(list, list);
}

void VO_list_delete_empty(VO_List*& list) {
    // The iterator has read the next element already, so deleting this one is harmless.
    for (VO_List* element : VO_ll_items(list))
        if (!element->data) VO_list_delete(list, element);
}
