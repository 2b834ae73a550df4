import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Page } from "playwright-core"
import type { Answer, Arguments, DesktopApi, RequestName, SidecarConnection } from "#common/bridge/bridge.ts"
import { filesOf } from "#test/zip.ts"

declare const api: DesktopApi

/** Calls a function of `window.api` in the page. */
export async function ask<Name extends RequestName>(page: Page, name: Name, ...values: Arguments<Name>) {
  await page.waitForFunction(() => "api" in globalThis)
  const call = ([name, values]: readonly [string, unknown[]]) =>
    Reflect.apply(name.split(".").reduce(Reflect.get, api as never), undefined, values)
  return (await page.evaluate(call, [name, values] as [string, unknown[]])) as Answer<Name>
}

export const callServer = ({ url, username, password }: SidecarConnection, path: string, body?: object) =>
  fetch(url + path, {
    headers: { authorization: `Basic ${btoa(`${username}:${password}`)}`, "content-type": "application/json" },
    ...(body && { method: "POST", body: JSON.stringify(body) })
  })

/** Returns the log with this name, of all runs. */
export function logOf(userData: string, scope: string) {
  const files = readdirSync(join(userData, "logs")).map((run) => join(userData, "logs", run, `${scope}.log`))
  return files.map((file) => (existsSync(file) ? readFileSync(file, "utf8") : "")).join("")
}

/** Returns the texts in the debug archive, by file name. */
export async function debugExport(page: Page) {
  const files = await filesOf(readFileSync(await ask(page, "exportDebugLogs")))
  return new Map(Object.entries(files).map(([name, content]) => [name, content.toString()]))
}
