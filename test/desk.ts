// The whole application in a home folder of its own, with a project and a scripted model.

import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { authTokenFromCredentials, createKestruneClient } from "#common/client/client.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { accountStorage } from "#desktop/shell/storage/account/layout.ts"
import { savedAccount } from "#desktop/shell/storage/account/saved-account.ts"
import { ask } from "#test/app/shell/bridge.ts"
import type { Cloud } from "#test/cloud/cloud.ts"
import { scriptedConfig } from "#test/server.ts"
import { signIn, signInBeforehand } from "#test/sign-in.ts"
import { openModel } from "#test/stand-in/model.ts"
import { type AppWindow, openRelaunched, openWindow } from "#test/window.ts"

export type Desk = Awaited<ReturnType<typeof openDesk>>

export type Files = Record<string, string | Uint8Array>

export interface DeskOptions {
  /** Merged over the settings that connect the scripted model. Null starts without any settings, like a new user. */
  config?: ConfigInfo | null
  files?: Files
  env?: NodeJS.ProcessEnv
  /** See `openWindow`. */
  switches?: string[]
  /** See `openWindow`. */
  hasRealFocus?: boolean
  /** Starts signed out, at the welcome screen. */
  signedOut?: boolean
  /** Pretends that the app was installed when it had only the classic design, so that it offers to go back to it. */
  upgraded?: boolean
  /** Used in place of the local services, with "user-1" signed in. */
  cloud?: Cloud
}

export function writeFiles(folder: string, files: Files) {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content)
  }
}

/**
 * `app`, `page`, `editor` and `client` change with `restart`, `relaunched` and `reconnect`: read them again after
 * these.
 */
export async function openDesk({
  config = {},
  files = {},
  env,
  switches = [],
  hasRealFocus = false,
  signedOut = false,
  upgraded = false,
  cloud
}: DeskOptions = {}) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "论文-")))
  // The first launch opens this project. It is created here because a test may use it before the page does.
  const project = join(home, "Documents", "Quorvel")
  mkdirSync(project, { recursive: true })
  writeFiles(project, files)
  const { model, close: closeModel } = await openModel()
  const settings = config && { KESTRUNE_CONFIG_CONTENT: JSON.stringify({ ...scriptedConfig(model.url), ...config }) }

  const userData = join(home, "user-data")
  const start = () =>
    openWindow({ home, userData, switches, hasRealFocus, env: { ...settings, ...cloud?.env, ...env } })

  async function connect(app: AppWindow) {
    const { url, ...credentials } = await ask(app.page, "awaitInitialization")
    const headers = { authorization: `Basic ${authTokenFromCredentials(credentials)}` }
    return {
      app,
      page: app.page,
      editor: app.page.locator('main [role="textbox"][contenteditable]'),
      /** A second client of the server that the window uses. */
      client: createKestruneClient({ baseUrl: url, headers, directory: project, throwOnError: true })
    }
  }

  if (!signedOut && !cloud) await signInBeforehand(userData, { upgraded })
  const first = await start()
  if (!signedOut && cloud)
    await signIn(first, cloud).catch((error: unknown) => first.close().then(() => Promise.reject(error)))

  const desk = {
    ...(await connect(first)),
    home,
    project,
    model,
    /** Where the stores and drafts of the signed-in account are. */
    storage: () => accountStorage(userData, savedAccount(userData)),
    async send(text: string) {
      await desk.editor.click()
      await desk.page.keyboard.insertText(text)
      await desk.page.keyboard.press("Enter")
    },
    async restart() {
      await desk.app.close()
      Object.assign(desk, await connect(await start()))
    },
    /** Clicks something that relaunches the app, and connects to the new process. */
    async relaunched(click: () => Promise<unknown>) {
      const next = openRelaunched(desk.app)
      await click()
      Object.assign(desk, await connect(await next))
    },
    /** Connects again after a change of the account, because each account's server has another password. */
    async reconnect() {
      Object.assign(desk, await connect(desk.app))
    },
    async [Symbol.asyncDispose]() {
      await Promise.all([desk.app.close(), closeModel()])
      rmSync(home, { recursive: true, force: true, maxRetries: 10 })
    }
  }
  return desk
}
