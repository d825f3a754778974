/*
 * Builds requests as packet items, sends them over a server connection and hands back plain
 * values, so that a test can ask in one line. Only errorOf turns a SERVERERROR into a number; the
 * other functions let it pass to the caller.
 */
#pragma once
// Short forms of what tests ask a server.

#include "kxlib/items/records.h"
#include "programs/kxclient/connection.h"

#include <string>
#include <vector>

template <unsigned Type> PACKETITEM one(ItemOf<Type> item) { return PACKETITEM::make<Type>(std::move(item)); }

// The error code of the answer; 0: it was done.
inline int errorOf(SERVERCONNECTION& server, unsigned command, std::vector<PACKETITEM> items,
                   const std::string& file = {})
{
    try {
        server.ask(command, std::move(items), file);
        return 0;
    } catch (const SERVERERROR& error) {
        // An error without a code becomes -1, since 0 would read as success.
        return error.code ? error.code : -1;
    }
}

inline std::vector<std::string> namesOf(SERVERCONNECTION& server, unsigned storage_class)
{
    std::vector<std::string> names;
    for (const DBASEFILEINFO& info :
         server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = storage_class})}))
        names.push_back(info.name);
    return names;
}

inline DBASEFILEINFO add(SERVERCONNECTION& server, const std::string& name, PACKETITEM item)
{
    // Taken before the item is moved into the request. The type also serves as the storage class.
    const unsigned type = item.type();
    return server.askFor<TYPE_DBASEFILEINFO>(
        KXLP_ADD_ITEM, {one<TYPE_DBREQUEST>({.storage_class = type, .name = name}), std::move(item)});
}

// Goes through the whole list of the class and takes the first match; without one it throws, so
// the result is always an existing item.
inline DBASEFILEINFO itemNamed(SERVERCONNECTION& server, unsigned storage_class, const std::string& name)
{
    for (DBASEFILEINFO& info :
         server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = storage_class})}))
        if (info.name == name) return std::move(info);
    throw SERVERERROR("There is no item " + name);
}

template <unsigned Type> ItemOf<Type> storedItem(SERVERCONNECTION& server, int id)
{
    return server.askFor<Type>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = id})});
}
