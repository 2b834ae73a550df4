// Collects the diagnostics of one server. Servers either push them or have to be asked (pull).

import { Effect, FiberSet, Queue } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { Connection } from "#server/lsp/client/connection.ts"
import type { OpenDocument } from "#server/lsp/client/documents.ts"
import { diagnosticsIn, fieldsOf, getFilePath, recordsIn, uriOf } from "#server/lsp/client/protocol.ts"
import { askCompiler } from "#server/lsp/client/typescript.ts"
import { type Diagnostic, isError, mergeByFile } from "#server/lsp/diagnostic.ts"

/** "document" waits for the file's own diagnostics, "full" also for those of the workspace. */
export type WaitMode = "document" | "full"

interface Wait {
  readonly path: string
  readonly version: number
  readonly mode: WaitMode
  /** When the text was sent. Pushes without a version count only after this time. */
  readonly after: number
  /** Whether the server can run the TypeScript compiler on request. */
  readonly hasCompiler: boolean
}

const DIAGNOSTICS_REQUEST_TIMEOUT_MS = 3000
const DIAGNOSTICS_DEBOUNCE_MS = 150
const waitTimeoutMs: Readonly<Record<WaitMode, number>> = { document: 5000, full: 10_000 }

const OTHER_FILES_TIMEOUT_MS = 1000

const pullMethod = "textDocument/diagnostic"

/** TypeScript's first push contains only syntax errors. Type errors follow much later. */
const shouldSeedDiagnosticsOnFirstPush = (serverID: string) => serverID === "typescript"

type Report = readonly [path: string, readonly Diagnostic[]]

/** Registers its handlers at once, because servers register for pull diagnostics during the handshake. */
export const makeDiagnostics = Effect.fnUntraced(function* (
  serverID: string,
  connection: Connection,
  files: ReadonlyMap<string, OpenDocument>
) {
  const pushDiagnostics = new Map<string, readonly Diagnostic[]>()
  const pullDiagnostics = new Map<string, readonly Diagnostic[]>()
  const published = new Map<string, { readonly at: number; readonly version: number | undefined }>()
  const registrations = new Map<unknown, JsonRecord>()
  let registrationChanges = 0
  const listeners = new Set<() => void>()
  const notifyListeners = () => listeners.forEach((listener) => listener())
  const fork = yield* FiberSet.makeRuntime<never, unknown, never>()

  connection.on("textDocument/publishDiagnostics", (params) => {
    const { uri, version, diagnostics } = fieldsOf(params)
    const path = getFilePath(uri)
    if (path === undefined) return
    const isSeed = shouldSeedDiagnosticsOnFirstPush(serverID) && !pushDiagnostics.has(path)
    pushDiagnostics.set(path, diagnosticsIn(diagnostics))
    if (isSeed) return
    published.set(path, { at: Date.now(), version: typeof version === "number" ? version : undefined })
    notifyListeners()
  })

  const onRegistration = (method: string, list: string, apply: (registration: JsonRecord) => void) =>
    connection.on(method, (params) => {
      for (const registration of recordsIn(fieldsOf(params)[list])) {
        if (registration["method"] !== pullMethod) continue
        apply(registration)
        registrationChanges += 1
      }
      notifyListeners()
      return null
    })
  const register = ({ id, registerOptions }: JsonRecord) => void registrations.set(id, fieldsOf(registerOptions))
  onRegistration("client/registerCapability", "registrations", register)
  // This is how the protocol spells it.
  onRegistration("client/unregisterCapability", "unregisterations", ({ id }) => registrations.delete(id))

  /**
   * The identifiers to pull with: each registered one, and undefined for a request without. Empty if the server has
   * registered nothing.
   */
  const identifiers = (ofWorkspace: boolean) => {
    const found = [...registrations.values()].filter((one) => (one["workspaceDiagnostics"] === true) === ofWorkspace)
    return found.length === 0
      ? []
      : [...new Set([undefined, ...found.map(({ identifier }) => identifier || undefined)])]
  }

  /** Whether a change of one file can change the diagnostics of another. */
  const dependsOnOtherFiles = () => [...registrations.values()].some((one) => one["interFileDependencies"] === true)

  /** Returns undefined if the request fails or has no usable answer. */
  const requestReports = (
    method: string,
    params: object,
    read: (answer: JsonRecord) => readonly Report[] | undefined
  ) =>
    connection.request(method, params, DIAGNOSTICS_REQUEST_TIMEOUT_MS).pipe(
      Effect.map((response) => (response === null ? undefined : read(fieldsOf(response)))),
      Effect.catch(({ message }) => Effect.as(Effect.logDebug("pull failed", { serverID, error: message }), undefined))
    )

  /**
   * Asks for diagnostics, and returns whether the server has answered for the current text. In "document" mode it
   * returns at the first error; later answers are still stored.
   */
  const pull = Effect.fnUntraced(function* (path: string, mode: WaitMode) {
    const textDocument = { uri: uriOf(path) }
    const requests = [
      ...identifiers(false).map((identifier) =>
        requestReports(pullMethod, { textDocument, identifier }, documentReports)
      ),
      ...(mode === "full" ? identifiers(true) : []).map((identifier) =>
        requestReports("workspace/diagnostic", { previousResultIds: [], identifier }, ({ items }) =>
          reportsIn(recordsIn(items))
        )
      )
    ]
    function documentReports({ items, relatedDocuments }: JsonRecord) {
      const related = Object.entries(fieldsOf(relatedDocuments)).map(([uri, report]) => ({ ...fieldsOf(report), uri }))
      const reports = reportsIn([{ ...textDocument, items }, ...related])
      return reports.length > 0 ? reports : undefined
    }

    const requested = new Map(files)
    const isCurrent = (file: string) => files.get(file)?.version === requested.get(file)?.version
    const gathered: Report[] = []
    const answers = yield* Queue.unbounded<boolean>()
    for (const request of requests) {
      fork(
        Effect.flatMap(request, (reports) => {
          gathered.push(...(reports ?? []))
          // Diagnostics of an older text would make the model fix what it has already fixed.
          for (const [file, list] of mergeByFile(gathered))
            if (isCurrent(path) && isCurrent(file)) pullDiagnostics.set(file, list)
          return Queue.offer(answers, reports !== undefined)
        })
      )
    }

    const diagnosticsOfFile = () => gathered.filter(([file]) => file === path).map(([, list]) => list)
    let isHandled = false
    for (let pendingCount = requests.length; pendingCount > 0; pendingCount--) {
      isHandled = (yield* Queue.take(answers)) || isHandled
      if (mode === "document" && diagnosticsOfFile().flat().some(isError)) break
    }
    if (!isCurrent(path)) return "outdated"
    return (mode === "full" ? isHandled : diagnosticsOfFile().length > 0) ? "answered" : "silent"
  })

  /** Waits until the condition is true. It is checked again whenever the server sends something. */
  const waitUntil = (condition: () => boolean) =>
    Effect.callback<void>((resume) => {
      if (condition()) return resume(Effect.void)
      const listener = () => {
        if (!condition()) return
        listeners.delete(listener)
        resume(Effect.void)
      }
      listeners.add(listener)
      return Effect.sync(() => listeners.delete(listener))
    })

  /** Servers push several times in a row, so this waits until there was no push for a moment. */
  const waitForFreshPush = Effect.fnUntraced(function* ({ path, version, after }: Wait) {
    yield* waitUntil(() => {
      const push = published.get(path)
      return push !== undefined && (push.version === undefined ? push.at >= after : push.version >= version)
    })
    const quietLeftMs = () => (published.get(path)?.at ?? 0) + DIAGNOSTICS_DEBOUNCE_MS - Date.now()
    while (quietLeftMs() > 0) yield* Effect.sleep(quietLeftMs())
  })

  const waitForPullOrPush = Effect.fnUntraced(function* (wait: Wait) {
    while (true) {
      const changesBefore = registrationChanges
      const outcome = yield* pull(wait.path, wait.mode)
      if (outcome === "answered") {
        if (dependsOnOtherFiles()) yield* checkOtherFiles(wait.path, (file) => pull(file, "document"))
        return
      }
      if (outcome === "outdated") continue
      const registered = waitUntil(() => registrationChanges > changesBefore)
      if (yield* Effect.raceFirst(Effect.as(waitForFreshPush(wait), true), Effect.as(registered, false))) return
    }
  })

  /** Stores the compiler's result in place of the server's push, which may never come. */
  const checkWithCompiler = Effect.fnUntraced(function* (path: string) {
    while (true) {
      const version = files.get(path)?.version
      const found = yield* askCompiler(connection, path)
      if (files.get(path)?.version === version) return void pushDiagnostics.set(path, found)
    }
  })

  const waitForCompiler = Effect.fnUntraced(function* ({ path }: Wait) {
    yield* checkWithCompiler(path)
    yield* checkOtherFiles(path, checkWithCompiler)
  })

  /** Checks the files that the change may have broken or fixed. The most recently opened ones come first. */
  const checkOtherFiles = <E>(path: string, check: (file: string) => Effect.Effect<unknown, E>) => {
    const others = [...files.keys()].filter((file) => file !== path).toReversed()
    return Effect.forEach(others, check).pipe(Effect.timeout(OTHER_FILES_TIMEOUT_MS), Effect.ignore)
  }

  /** Returns when the file's diagnostics are up to date, or after the mode's timeout. */
  const waitForDiagnostics = (wait: Wait) => {
    const waitForServer = waitForPullOrPush(wait)
    const waitForCurrent = wait.hasCompiler ? Effect.catch(waitForCompiler(wait), () => waitForServer) : waitForServer
    return waitForCurrent.pipe(
      Effect.raceFirst(connection.failWhenLost),
      Effect.timeout(waitTimeoutMs[wait.mode]),
      Effect.ignore
    )
  }

  return {
    waitForDiagnostics,
    /** For servers that announce pull diagnostics in the handshake. */
    registerStatic: ({ interFileDependencies }: JsonRecord) =>
      register({ id: Symbol(), registerOptions: { interFileDependencies } }),
    forget: (path: string) => [pushDiagnostics, pullDiagnostics, published].forEach((store) => store.delete(path)),
    all: (): readonly Report[] => [...pushDiagnostics, ...pullDiagnostics]
  }
})

/** Reports of the kind "unchanged" have no items and are skipped. */
const reportsIn = (reports: readonly JsonRecord[]) =>
  reports.flatMap(({ uri, items }): readonly Report[] => {
    const path = getFilePath(uri)
    return path === undefined || !Array.isArray(items) ? [] : [[path, diagnosticsIn(items)]]
  })
