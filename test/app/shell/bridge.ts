import { once } from "node:events"
import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Readable } from "node:stream"
import { text } from "node:stream/consumers"
import { promisify } from "node:util"
import type { Page } from "playwright-core"
import { type Entry, fromBuffer, type ZipFile } from "yauzl"
import type { Answer, Arguments, DesktopApi, RequestName, SidecarConnection } from "#common/bridge/bridge.ts"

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
  const bytes = readFileSync(await ask(page, "exportDebugLogs"))
  const archive = await promisify<Buffer, ZipFile>(fromBuffer)(bytes)
  const entries = new Map<string, Promise<string>>()
  const read = promisify<Entry, Readable>(archive.openReadStream.bind(archive))
  archive.on("entry", (entry: Entry) => entries.set(entry.fileName, read(entry).then(text)))
  await once(archive, "end")
  return new Map(await Promise.all([...entries].map(async ([name, content]) => [name, await content] as const)))
}
