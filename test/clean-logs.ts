// Checks that a run of the app has logged no warnings or errors: in the console of a page, on standard error or in a
// log.

import { existsSync, globSync, readFileSync } from "node:fs"
import { basename, join } from "node:path"
import { expect } from "vitest"
import { accountStorages } from "#desktop/shell/storage/account/layout.ts"
import type { AppWindow } from "#test/window.ts"
import { say } from "../scripts/texts.mjs"

interface Exceptions {
  /** Complaints that the test provokes, such as the one about a wrong key. */
  except?: readonly RegExp[]
}

/** Quits the app, so that complaints during shutdown count too. Takes a desk, or a window whose home folder is kept. */
export async function expectCleanLogs({ app }: { app: AppWindow }, { except = [] }: Exceptions = {}) {
  await app.close()
  const complaints = [...app.complaints, ...errorOutput(app), ...readLogs(app.userData)]
  expect(complaints.filter((line) => !except.some((pattern) => pattern.test(line)))).toEqual([])
}

const isNotice = (line: string) => line.startsWith("DevTools listening on ") || line === say("unseenWindow")

const errorOutput = (app: AppWindow) =>
  app
    .errorOutput()
    .split("\n")
    .filter((line) => line.trim() && !isNotice(line))
    .map((line) => `standard error: ${line}`)

/** Reads the logs of all runs in this folder. */
function readLogs(userData: string) {
  const logs = join(userData, "logs")
  if (!existsSync(logs)) throw new Error(`${userData} holds no logs`)
  const desktop = globSync(join(logs, "*", "*.log")).flatMap(entries(/^\[\S+\] \[(warn|error)\]/))
  const servers = accountStorages(userData).flatMap(({ serverLogs }) => globSync(join(serverLogs, "*.log")))
  return [...desktop, ...servers.flatMap(entries(/^timestamp=\S+ level=(WARN|ERROR|FATAL)/))]
}

/** An entry of a log can have several lines, such as a stack trace. */
const entries = (complaint: RegExp) => (path: string) =>
  readFileSync(path, "utf8")
    .split(/\n(?=\[\d{4}-|timestamp=)/)
    .filter((entry) => complaint.test(entry))
    .map((entry) => `${basename(path)}: ${entry.trimEnd()}`)
