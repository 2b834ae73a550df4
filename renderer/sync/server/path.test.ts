import { expect, test } from "vitest"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { pathFromServer, pathOnServer } from "#renderer/sync/server/path.ts"

const http = { url: "http://127.0.0.1:4" }
const ubuntu: ServerConnection = { type: "sidecar", variant: "wsl", distro: "Ubuntu-24.04", label: "WSL", http }

test.each([
  [String.raw`C:\论文\a b.docx`, "/mnt/c/论文/a b.docx"],
  [String.raw`\\wsl.localhost\Ubuntu-24.04\home\li\论文.tex`, "/home/li/论文.tex"],
  ["D:\\", "/mnt/d/"]
])("the path %s is %s in WSL, and is converted back", (here, there) => {
  expect(pathOnServer(ubuntu, here)).toBe(there)
  expect(pathFromServer(ubuntu, there)).toBe(here)
})

test("WSL can't read another distribution's files, nor those of a network drive", () => {
  for (const path of [String.raw`\\wsl$\Debian\home\li`, String.raw`\\nas\论文\a.docx`])
    expect(pathOnServer(ubuntu, path)).toBeUndefined()
})

test("a server that was added by its address shares no files, even on loopback, where a tunnel may begin", () => {
  const lab: ServerConnection = { type: "http", http }
  expect(pathOnServer(lab, "/home/li")).toBeUndefined()
  expect(pathFromServer(lab, "/home/li")).toBeUndefined()
})
