#pragma once

// Helpers for the includers of WQAccessorList.inc, which explains them.

#define WQ_FORM_API(head, ...) head override __VA_ARGS__
#define WQ_FORM_OWN(head, ...) head __VA_ARGS__
#define WQ_FORM_NO(head, ...)

#define WQ_WITH(list, last) (WQ_ITEMS_AND_COMMA list last)
#define WQ_ITEMS_AND_COMMA(...) __VA_ARGS__ __VA_OPT__(, )
