#include "base/signals.h"

namespace qxRTB {

void Connection::disconnect() {
    SignalBase::remove(this);
}

void SignalClient::disconnectAll() {
    while (m_first) m_first->disconnect();
}

SignalBase::~SignalBase() {
    disconnectAll();
}

void SignalBase::disconnectAll() {
    while (Connection* connection = m_first) {
        unlink(connection);
        remove(connection);
    }
}

Connection* SignalBase::addCallback(std::unique_ptr<FunctionBase> function, SignalClient* client) {
    auto* connection = new Connection;
    connection->m_function = std::move(function);
    connection->m_signal = this;
    connection->m_number = ++m_lastNumber;
    connection->m_previous = m_last;
    (m_last ? m_last->m_next : m_first) = connection;
    m_last = connection;

    if (client) {
        connection->m_client = client;
        connection->m_nextOfClient = client->m_first;
        if (client->m_first) client->m_first->m_previousOfClient = connection;
        client->m_first = connection;
    }
    return connection;
}

Connection* SignalBase::findGlobalCallback(void (*function)()) const {
    for (Connection* connection = m_first; connection; connection = connection->m_next)
        if (!connection->m_removed && connection->m_function->globalFunction() == function) return connection;
    return nullptr;
}

void SignalBase::disconnectInstance(const void* object) {
    for (Connection* connection = m_first; connection;) {
        Connection* next = connection->m_next;
        if (connection->m_function->instance() == object) remove(connection);
        connection = next;
    }
}

/// Ends a connection. One that a send stands on keeps its place until the send has moved on.
void SignalBase::remove(Connection* connection) {
    if (connection->m_removed) return;
    connection->m_removed = true;

    if (SignalClient* client = connection->m_client) {
        Connection* previous = connection->m_previousOfClient;
        (previous ? previous->m_nextOfClient : client->m_first) = connection->m_nextOfClient;
        if (connection->m_nextOfClient) connection->m_nextOfClient->m_previousOfClient = previous;
        connection->m_client = nullptr;
    }
    if (connection->m_holds == 0) release(connection);
}

void SignalBase::release(Connection* connection) {
    unlink(connection);
    delete connection;
}

void SignalBase::unlink(Connection* connection) {
    SignalBase* signal = std::exchange(connection->m_signal, nullptr);
    if (!signal) return;
    Connection* previous = std::exchange(connection->m_previous, nullptr);
    Connection* next = std::exchange(connection->m_next, nullptr);
    (previous ? previous->m_next : signal->m_first) = next;
    (next ? next->m_previous : signal->m_last) = previous;
}

}  // namespace qxRTB
