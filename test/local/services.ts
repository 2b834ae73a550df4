// The local services for a test, either in its own process or in one that the test can kill, with a client for their
// routes.

import { fork } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { onTestFinished } from "vitest"
import * as z from "zod/mini"
import { createTokens } from "#desktop/local/account.ts"
import type { Method, Route } from "#desktop/local/http/route.ts"
import { listen } from "#desktop/local/http/server.ts"
import { listenForEditors } from "#desktop/local/latex/shared-text/server.ts"
import type { Command } from "#desktop/local/process/message.ts"
import { choosePorts } from "#desktop/local/process/ports.ts"
import { localRoutes } from "#desktop/local/routes.ts"
import { openServices, type Services } from "#desktop/local/services.ts"
import { openKey } from "#desktop/local/storage/key.ts"
import type { CompilerOptions } from "#desktop/local/tex/compiler.ts"
import { scratchFolder } from "#test/scratch.ts"

/**
 * Runs the local services on a scratch folder and gives tests a client for their routes.
 * `openLocal` starts them in the test's process and also returns the service objects. `spawnLocal`
 * forks the program and controls it by messages, so a test can kill and restart it. Both hand the
 * folder and the URLs to `createLocalClient`, whose project functions all go through `call` and
 * `send`.
 */
export type Local = ReturnType<typeof createLocalClient>

const Identified = z.object({ id: z.string() })
const TextFile = z.object({ id: z.string(), content: z.string(), version: z.number() })

/** The routes of `first` take precedence over the real ones. */
export async function openLocal(first = (_: Services): Route[] => [], compiling?: CompilerOptions) {
  const directory = scratchFolder()
  const services = openServices(directory, compiling)
  const authenticate = services.tokens.userOf
  const http = await listen({ port: 0, routes: [...first(services), ...localRoutes(services)], authenticate })
  const editors = await listenForEditors({ port: 0, texts: services.latex.texts, authenticate })
  // The routes and the shared texts use the services, so both servers close first.
  onTestFinished(async () => {
    await Promise.all([http.close(), editors.close()])
    await services.close()
  })
  return { ...createLocalClient(directory, http.url, editors.url), services }
}

/** Starts the real program. After `kill` or `stop`, `start` runs it again on the same ports. */
export async function spawnLocal(env = process.env) {
  // Chosen once for all starts, so a restarted program finds its earlier data and the client's
  // URLs stay valid.
  const settings = { directory: scratchFolder(), ports: await choosePorts() }
  // Calls by a test count as restarts; only the first start below passes false.
  async function start({ isRestart } = { isRestart: true }) {
    // Without the empty `execArgv`, the child would inherit the Node flags of the test process.
    const child = fork(join(import.meta.dirname, "process.ts"), { execArgv: [], env })
    // Created before anything is awaited, so an early exit isn't missed. `kill` and `stop` share
    // this promise, and it stays resolved, so the cleanup ends at once if the child is already
    // gone.
    const exited = once(child, "exit")
    const kill = () => (child.kill("SIGKILL"), exited)
    onTestFinished(async () => void (await kill()))
    child.send({ type: "start", isRestart, ...settings } satisfies Command)
    // The first message counts as the sign that the program is ready, whatever it contains.
    await once(child, "message")
    return { kill, stop: () => (child.send({ type: "stop" } satisfies Command), exited) }
  }
  const first = await start({ isRestart: false })
  const { http, collaboration } = settings.ports
  return {
    ...createLocalClient(settings.directory, `http://127.0.0.1:${http}`, `ws://127.0.0.1:${collaboration}`),
    first,
    start
  }
}

function createLocalClient(directory: string, url: string, socketURL: string) {
  // Issued from the key in `directory`, so the client needs nothing from the process that runs the
  // services.
  const token = createTokens(openKey(directory)).issue().access_token

  function send(method: Method, path: string, payload?: unknown) {
    // A form is passed on unchanged so that `fetch` can set the multipart boundary.
    // `JSON.stringify` returns undefined for a missing payload, which becomes null, meaning no
    // body.
    const body = payload instanceof FormData ? payload : (JSON.stringify(payload) ?? null)
    return fetch(url + encodeURI(path), { method, body, headers: { authorization: `Bearer ${token}` } })
  }

  // Returns error statuses instead of throwing, but expects JSON in each answer. Use `send` where
  // the body is something else.
  async function call(method: Method, path: string, payload?: unknown) {
    const answer = await send(method, path, payload)
    return { status: answer.status, body: await answer.json() }
  }

  // Sends nothing by itself, so it also accepts the ID of a project that doesn't exist.
  function projectAt(id: string) {
    // For the ID "7", the path "/files" leads to "/latex/projects/7/files", and the empty default
    // addresses the project itself.
    const inProject = (method: Method, path = "", payload?: unknown) =>
      call(method, `/latex/projects/${id}${path}`, payload)
    return {
      id,
      call: inProject,
      // An answer without these fields, such as an error, makes `parse` throw here.
      read: async (path: string) => TextFile.parse((await inProject("GET", `/files/${path}`)).body),
      upload: (path: string, content: string | Uint8Array<ArrayBuffer>) =>
        inProject("POST", "/files/upload", formOf({ file: new File([content], "any"), path })),
      async paths() {
        const Listing = z.object({ files: z.array(z.object({ path: z.string() })) })
        return Listing.parse((await inProject("GET", "/files")).body).files.map(({ path }) => path)
      },
      /** Runs the operations as one request of the agent. */
      async operate(operations: [name: string, given: object][], more: object = {}) {
        // The pair ["x", { a: 1 }] becomes { operation: "x", arguments: { a: 1 } }.
        const listed = operations.map(([operation, given]) => ({ operation, arguments: given }))
        return (await inProject("POST", "/native-tools", { operations: listed, ...more })).body
      }
    }
  }

  /** Creates a project with these files in addition to its "main.tex". */
  async function createProject(files: Record<string, string> = {}, title = "论文") {
    const { body } = await call("POST", "/latex/projects", { title, engine: "xelatex" })
    const project = projectAt(Identified.parse(body).id)
    // Uploads one file at a time, so they arrive in the order of the object's keys.
    for (const [path, content] of Object.entries(files)) await project.upload(path, content)
    return project
  }

  return { directory, url, socketURL, token, send, call, projectAt, createProject }
}

export function formOf(fields: Record<string, string | File>) {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.set(name, value)
  return form
}
