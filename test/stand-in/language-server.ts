// A language server that reports every "BAD" in a text as an error. It logs what it receives to the file $DIARY, and
// its initialization options choose its behaviour.

import { spawn } from "node:child_process"
import { appendFileSync, closeSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { createMessageConnection } from "vscode-jsonrpc/node"

export interface Behaviour {
  /**
   * How it reports errors. "burst" first pushes an empty list; "register" offers pulls only after a file was opened;
   * "compiler" answers only the command of the TypeScript server.
   */
  readonly tells: "push" | "burst" | "pull" | "register" | "workspace" | "compiler" | "nothing"
  /** Answers the first pull only after the next one has arrived. */
  readonly lags?: boolean
  /** Closes its output when a file is opened, and keeps running. */
  readonly hangsUp?: boolean
  /** Starts a child process, and ignores both the request to exit and SIGTERM. */
  readonly stubborn?: boolean
  /** The settings of a server for YAML, which asks for a schema. */
  readonly yaml?: object
}

interface Document {
  readonly uri: string
  readonly version: number
  readonly text: string
}

const note = (method: string, params: unknown) =>
  appendFileSync(process.env["DIARY"]!, `${JSON.stringify({ method, params })}\n`)
const rpc = createMessageConnection(process.stdin, process.stdout)
const texts = new Map<string, string>()
let behaviour: Behaviour
let held: (() => void) | undefined

const findings = (uri: string) =>
  (texts.get(uri) ?? "")
    .split("\n")
    .flatMap((text, line) => [...text.matchAll(/BAD/g)].map(({ index }) => ({ line, character: index })))
    .map((start) => ({ range: { start, end: start }, severity: 1, message: "不要写 BAD" }))

async function updateDocument({ uri, version, text }: Document) {
  texts.set(uri, text)
  if (behaviour.hangsUp) return closeSync(1)
  const push = (diagnostics: unknown) =>
    rpc.sendNotification("textDocument/publishDiagnostics", { uri, version, diagnostics })
  if (behaviour.tells === "register" || behaviour.tells === "workspace") {
    const registerOptions = { identifier: "again", workspaceDiagnostics: behaviour.tells === "workspace" }
    const registrations = [{ id: "1", method: "textDocument/diagnostic", registerOptions }]
    await rpc.sendRequest("client/registerCapability", { registrations })
  }
  if (behaviour.tells === "burst") await push([])
  if (behaviour.tells !== "push" && behaviour.tells !== "burst") return
  // Real servers also report nothing before they have their settings.
  note("settings", await rpc.sendRequest("workspace/configuration", { items: [{ section: "tells" }] }))
  await push([...findings(uri), { message: "without a range" }])
}

const methods: Record<string, (params: any) => unknown> = {
  initialize: ({ initializationOptions }) => {
    behaviour = initializationOptions
    // Fills the pipe of standard error, to test that the client reads it.
    process.stderr.write("x".repeat(200_000))
    if (behaviour.stubborn) {
      const stay = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)"
      note("start", spawn(process.execPath, ["-e", stay], { detached: true, stdio: "ignore" }).pid)
      process.on("SIGTERM", () => {})
    }
    const executeCommandProvider = { commands: behaviour.tells === "compiler" ? ["typescript.tsserverRequest"] : [] }
    const diagnosticProvider = behaviour.tells === "pull"
    return { capabilities: { textDocumentSync: { change: 2 }, diagnosticProvider, executeCommandProvider } }
  },
  "yaml/registerContentRequest": async () =>
    note("schema", await rpc.sendRequest("vscode/content", "http://schema.invalid/")),
  "textDocument/didOpen": ({ textDocument }) => updateDocument(textDocument),
  "textDocument/didChange": ({ textDocument, contentChanges }) =>
    updateDocument({ ...textDocument, ...contentChanges[0] }),
  "textDocument/diagnostic": async ({ textDocument }) => {
    const items = findings(textDocument.uri)
    if (behaviour.lags && held === undefined) await new Promise<void>((release) => (held = release))
    else void sleep(50).then(held)
    return { kind: "full", items }
  },
  "workspace/diagnostic": () => ({ items: [...texts.keys()].map((uri) => ({ uri, items: findings(uri) })) }),
  "workspace/executeCommand": ({ arguments: [question, { file }] }) => ({
    body: (question === "semanticDiagnosticsSync" ? findings(file) : []).map(({ range: { start }, message }) => ({
      start: { line: start.line + 1, offset: start.character + 1 },
      text: message,
      category: "error"
    }))
  }),
  "textDocument/hover": () => Promise.reject(new Error("no hover here")),
  exit: () => behaviour.stubborn || process.exit()
}

function receive(method: string, params: unknown) {
  note(method, params)
  return methods[method]?.(params) ?? null
}
rpc.onRequest(receive)
rpc.onNotification((method, params) => void receive(method, params))
note("start", process.pid)
if (process.argv[2] === "mute") setInterval(() => {}, 1000)
else rpc.listen()
