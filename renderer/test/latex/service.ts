// A LaTeX project on the real local services, and a bridge to it in which every operation is a spy.

import { HocuspocusProvider } from "@hocuspocus/provider"
import { onTestFinished, vi } from "vitest"
import { commands } from "vitest/browser"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import { DOCUMENT_PREFIX, SHARED_TEXT } from "#common/latex/collaboration.ts"
import type { LatexFile } from "#common/latex/records.ts"

declare module "vitest/browser" {
  interface BrowserCommands {
    startLatexBackend(): Promise<{ id: string; url: string }>
  }
}

type Latex = QuorvelApi["latex"]
export type LatexService = Awaited<ReturnType<typeof startLatexProject>>

export const REFUSED = { ok: false, code: "unavailable" } as const

/** The project contains these files, and always a "main.tex". It is removed when the test ends. */
export async function startLatexProject(files: Record<string, string> = {}) {
  const backend = await commands.startLatexBackend()
  onTestFinished(() => commands.stopBackend(backend.id))
  const control = <Answer>(action: string, ...input: unknown[]) =>
    commands.callBackend<Answer>(backend.id, action, input)
  const created = control<DesktopResult<{ id: string }>>("request", "POST", "/latex/projects", {
    title: "论文",
    engine: "xelatex"
  })
  const { id } = await valueOf(created)

  /** Sends a request as another user, without calling the spies. */
  const request = <Value>(method: string, path: string, payload?: object) =>
    control<DesktopResult<Value>>("request", method, `/latex/projects/${id}${path}`, payload)
  const read = (path: string) =>
    valueOf(request<{ id: string; content: string; version: number }>("GET", `/files/${path}`))
  const write = async (path: string, content: string) =>
    valueOf(request("PUT", `/files/${path}`, { content, expected_version: (await read(path)).version }))
  for (const [path, text] of Object.entries(files))
    await (path === "main.tex" ? write(path, text) : request("POST", "/files/upload", { upload: { path, text } }))

  const operations = {
    async project() {
      const { title, engine, main_file } = await valueOf(
        request<{ title: string; engine: string; main_file: string }>("GET", "")
      )
      return { ok: true, value: { id, title, engine, mainFile: main_file, myRole: "owner" } }
    },
    async files() {
      type Row = LatexFile & { is_directory: boolean; mime_type: string }
      const listing = await valueOf(request<{ files: Row[] }>("GET", "/files"))
      const rows = listing.files.map((row) => ({
        ...row,
        mimeType: row.mime_type,
        name: row.path.replace(/.*\//, ""),
        ...(row.is_directory && { directory: true as const })
      }))
      return { ok: true, value: rows }
    },
    read: (_, path) => request("GET", `/files/${path}`),
    save: (_, path, content, expected_version) => request("PUT", `/files/${path}`, { content, expected_version }),
    setMain: (_, main_file) => request("PATCH", "", { main_file }),
    updateEngine: (_, engine) => request("PATCH", "", { engine }),
    createFile: (_, path) => request("POST", "/files", { path }),
    createFolder: async (_, path) => receipt(path, await request("PUT", `/files/${path}`, { is_directory: true })),
    uploadFile: async (_, { path, bytes }) =>
      receipt(
        path,
        await request("POST", "/files/upload", { upload: { path, text: new TextDecoder().decode(bytes) } })
      ),
    renameFile: (_, old_path, new_path, expected_version) =>
      request("POST", "/rename", { old_path, new_path, expected_version }),
    deleteFile: (_, path) => request("DELETE", `/files/${path}`),
    trash: (_, offset) => request("GET", `/trash?offset=${offset}`),
    restoreFile: (_, fileID) => request("POST", `/trash/${fileID}/restore`),
    pending: () => request("GET", "/pending-edits"),
    collaboration: async (fileID) => ({
      ok: true,
      value: { url: backend.url, token: await control<string>("token"), userID: "user-1", fileID }
    })
  } satisfies Partial<Latex>

  // Operations that need TeX or a dialog are refused, unless a test implements them.
  const spies = new Map<string | symbol, unknown>()
  const latex = new Proxy<Partial<Latex>>(operations, {
    get(bodies, name) {
      if (!spies.has(name)) spies.set(name, vi.fn(Reflect.get(bodies, name) ?? (async () => REFUSED)))
      return spies.get(name)
    }
  }) as Latex

  /** Opens the file as another user, whose connection `cut` doesn't affect. */
  async function openPeer(path: string) {
    const url = await control<string>("directURL")
    const token = await control<string>("token")
    const provider = new HocuspocusProvider({ url, token, name: DOCUMENT_PREFIX + (await read(path)).id })
    onTestFinished(() => provider.destroy())
    await vi.waitUntil(() => provider.isSynced, 10_000)
    return provider.document.getText(SHARED_TEXT)
  }

  return {
    id,
    latex: vi.mocked(latex),
    /** The original operations, even if a test has replaced some. */
    operations,
    request,
    write,
    read,
    stored: async (path = "main.tex") => (await read(path)).content,
    openPeer,
    /** Closes the page's WebSockets, and refuses new ones until `mend`. */
    cut: () => control("cut"),
    mend: () => control("mend"),
    openSockets: () => control<number>("openSockets"),
    expireToken: () => control("expireToken"),
    fillDisk: (isFull: boolean) => control("fillDisk", isFull)
  }
}

async function valueOf<Value>(asked: Promise<DesktopResult<Value>>) {
  const answer = await asked
  if (!answer.ok) throw new Error("The local services refused a request of the test")
  return answer.value
}

const receipt = (path: string, answer: DesktopResult<unknown>) =>
  answer.ok ? ({ ok: true, value: { path, outcome: "created" } } as const) : answer
