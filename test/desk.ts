// A researcher's desk: the whole application in a home of its own, with a project and a scripted model.

import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { authTokenFromCredentials, createKestruneClient } from "#common/client/client.ts"
import type { ConfigInfo } from "#common/config/config.ts"
import { ask } from "./app/shell/bridge.ts"
import { scriptedConfig } from "./server.ts"
import { openModel } from "./stand-in/model.ts"
import { openWindow } from "./window.ts"

export type Desk = Awaited<ReturnType<typeof openDesk>>

export interface DeskOptions {
  /** Laid over the settings that connect the scripted model; null is a new user's none at all. */
  config?: ConfigInfo | null
  files?: Record<string, string | Uint8Array>
  env?: NodeJS.ProcessEnv
}

/** `app`, `page`, `editor` and `client` are those of the present run: read them again after `restart`. */
export async function openDesk({ config = {}, files = {}, env }: DeskOptions = {}) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "论文-")))
  // The one that the first launch opens.
  const project = join(home, "Documents", "Quorvel")
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(project, name)), { recursive: true })
    writeFileSync(join(project, name), content)
  }
  const { model, close: closeModel } = await openModel()
  const settings = config && { KESTRUNE_CONFIG_CONTENT: JSON.stringify({ ...scriptedConfig(model.url), ...config }) }

  async function start() {
    const app = await openWindow({ home, env: { ...settings, ...env } })
    const { url, ...credentials } = await ask(app.page, "awaitInitialization")
    const headers = { authorization: `Basic ${authTokenFromCredentials(credentials)}` }
    return {
      app,
      page: app.page,
      editor: app.page.locator('main [role="textbox"][contenteditable]'),
      /** Somebody else who speaks to the window's server. */
      client: createKestruneClient({ baseUrl: url, headers, directory: project, throwOnError: true })
    }
  }

  const desk = {
    ...(await start()),
    home,
    project,
    model,
    async send(text: string) {
      await desk.editor.click()
      await desk.page.keyboard.insertText(text)
      await desk.page.keyboard.press("Enter")
    },
    async restart() {
      await desk.app.close()
      Object.assign(desk, await start())
    },
    async [Symbol.asyncDispose]() {
      await Promise.all([desk.app.close(), closeModel()])
      rmSync(home, { recursive: true, force: true, maxRetries: 10 })
    }
  }
  return desk
}
