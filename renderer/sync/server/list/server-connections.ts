// The servers of the user, the active one, and their projects.

import { batch, createMemo, createSignal, untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { ServerScope } from "#renderer/platform/scope.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import {
  type HttpConnection,
  normalizeServerUrl,
  ServerConnection,
  type ServerKey,
  serverName
} from "#renderer/sync/server/connection.ts"
import { createServerProjects, type ServerProjects } from "#renderer/sync/server/list/projects.ts"
import {
  migrateCanonicalLocalServerState,
  nextServerAfterRemoval,
  resolveServerList,
  type ServerRecord,
  storedConnection,
  type StoredServer,
  withoutDamage
} from "#renderer/sync/server/list/record.ts"

export const { provider: ServerProvider, use: useServer } = createSimpleContext({ name: "Server", init: createServer })

interface ServerProps {
  defaultServer: ServerKey
  /** Takes the place of a built-in server. In a browser, it is the server of the page itself. */
  canonicalLocalServer?: ServerKey | undefined
  /** The built-in servers. */
  servers?: readonly ServerConnection[] | undefined
}

function createServer(props: ServerProps) {
  const migrate = (stored: unknown) =>
    withoutDamage(migrateCanonicalLocalServerState(stored, props.canonicalLocalServer))
  const [record, update, isRead] = persisted<ServerRecord>(
    Persist.shared({ ...Persist.global("server", ["server.v3"]), migrate }),
    { list: [], scopes: {}, projects: {}, recentlyClosed: {}, lastProject: {} }
  )
  const [active, setActive] = createSignal(untrack(() => props.defaultServer))

  const list = createMemo(() => resolveServerList(props.servers ?? [], record.list))
  const find = (key: ServerKey) => list().find((server) => ServerConnection.key(server) === key)
  const current = createMemo(() => find(active()) ?? list()[0])
  // Another window may remove the active server. The key then changes too, so that it always fits `current`.
  const key = createMemo(() => {
    const server = current()
    return server ? ServerConnection.key(server) : active()
  })
  const scope = (serverKey: ServerKey = key()) =>
    record.scopes[serverKey] || ServerScope.fromServerKey(serverKey, props.canonicalLocalServer)

  /** Returns undefined for an invalid address. With `former`, the server keeps the state of that entry. */
  function store(
    { authToken: _authToken, ...newConnection }: HttpConnection,
    former?: ServerKey
  ): HttpConnection | undefined {
    const url = normalizeServerUrl(newConnection.http.url)
    if (!url) return undefined
    const connection = () => ({ ...newConnection, http: { ...newConnection.http, url } })
    const ownScope = former ? scope(former) : unusedScope(url)
    update((draft) => {
      if (ownScope) draft.scopes[url] = ownScope
      const known = draft.list.findIndex((entry) => keyOf(entry) === url)
      const others = draft.list.filter((entry) => keyOf(entry) !== url)
      draft.list = others.toSpliced(known < 0 ? others.length : known, 0, connection())
    })
    return connection()
  }

  /** Returns a new scope if another server, which once had this address, still uses the scope of the address. */
  function unusedScope(url: ServerKey) {
    const isTaken = !find(url) && list().some((other) => scope(ServerConnection.key(other)) === scope(url))
    return isTaken ? `${url}#${Date.now()}` : undefined
  }

  /** Stores the server and makes it active. */
  const add = (connection: HttpConnection) =>
    batch(() => {
      const stored = store(connection)
      if (stored) setActive(stored.http.url)
      return stored
    })

  /** Replaces the entry of a server after `store` has saved its new address. */
  const replace = (former: ServerKey, next: ServerKey) =>
    batch(() => {
      if (key() === former) setActive(next)
      remove(former)
    })

  function remove(removed: ServerKey) {
    const next = nextServerAfterRemoval(list(), removed, props.defaultServer)
    batch(() => {
      update((draft) => (draft.list = draft.list.filter((entry) => keyOf(entry) !== removed)))
      if (active() === removed) setActive(next)
    })
  }

  const projectsByServer = new Map<ServerKey, ServerProjects>()
  function forServer(serverKey: ServerKey) {
    const projects = projectsByServer.get(serverKey) ?? createServerProjects(() => scope(serverKey), [record, update])
    projectsByServer.set(serverKey, projects)
    return projects
  }

  const ready = () => isRead() && active() !== ""

  return {
    // oxlint-disable-next-line solid/reactivity -- the accessor is passed on, not read
    ready: Object.assign(ready, { promise: isRead.promise }),
    list,
    find,
    current,
    key,
    /** The key of the active server, even if it isn't listed yet because its Linux distribution is starting. */
    chosenKey: active,
    name: () => serverName(current()),
    /** Whether the active server has the files of this computer. */
    isLocal() {
      const connection = current()
      return connection !== undefined && ServerConnection.builtin(connection)
    },
    scope,
    setActive: (next: ServerKey) => void setActive(next),
    /** Built-in servers can't be removed. */
    isRemovable: (serverKey: ServerKey) => !props.servers?.some((server) => ServerConnection.key(server) === serverKey),
    store,
    add,
    replace,
    remove,
    projects: { ...createServerProjects(scope, [record, update]), forServer }
  }
}

function keyOf(entry: StoredServer) {
  const connection = storedConnection(entry)
  return connection && ServerConnection.key(connection)
}
