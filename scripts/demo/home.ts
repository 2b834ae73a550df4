// Creates a home folder for the demo, so that it never touches the user's data.

import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { parseJson, recordOf } from "#common/json.ts"
import { GLOBAL_STORAGE, storeName } from "#common/page-store/store-name.ts"
import { accountStorage, scopedWindowId } from "#desktop/shell/storage/account/layout.ts"
import { savedAccount } from "#desktop/shell/storage/account/saved-account.ts"
import { closeStores, getStore, SETTINGS_STORE } from "#desktop/shell/storage/store/store.ts"
import type { Sample } from "#scripts/demo/sample/sample.ts"
import { userDataFolder } from "#scripts/desktop/user-data.ts"
import { scriptedConfig } from "#test/server.ts"
import { language as terminalLanguage } from "../texts.mjs"

export type Home = ReturnType<typeof makeHome>

const WINDOW = "demo"

export function makeHome({ folder, files, modelName }: Sample, modelUrl: string) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "quorvel-demo-")))
  const project = join(root, folder)
  mkdirSync(project)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(project, name), text)

  const { provider, model } = scriptedConfig(modelUrl)
  const { scripted } = provider!
  const config = {
    model,
    provider: {
      scripted: { ...scripted, name: modelName, models: { m1: { ...scripted!.models!["m1"], name: modelName } } }
    }
  }
  // The user's own settings, such as the address of a cloud, must not apply to the demo.
  const inherited = Object.entries(process.env).filter(([name]) => !/^(KESTRUNE|QUORVEL|RZ)_/.test(name))
  const env: NodeJS.ProcessEnv = {
    ...Object.fromEntries(inherited),
    KESTRUNE_TEST_HOME: root,
    XDG_CONFIG_HOME: join(root, "config"),
    XDG_DATA_HOME: join(root, "data"),
    XDG_STATE_HOME: join(root, "state"),
    XDG_CACHE_HOME: join(root, "cache"),
    KESTRUNE_CONFIG_CONTENT: JSON.stringify(config)
  }
  return { root, project, userData: join(root, "user-data"), env }
}

/** Stores the state of a user who is signed in and has this conversation open. */
export async function storeDemoState({ userData, project }: Home, sessionId: string, locale: string) {
  const storage = accountStorage(userData, savedAccount(userData))
  const address = `/server/${Buffer.from("local").toString("base64url")}/session/${sessionId}`
  const stores = {
    [GLOBAL_STORAGE]: {
      language: { locale },
      server: { projects: { local: [{ worktree: project, expanded: true }] }, lastProject: { local: project } }
    },
    [storeName("window", scopedWindowId(WINDOW, storage.name))]: {
      tabs: [{ type: "session", server: "local", sessionId }],
      address: { url: address }
    }
  }
  for (const [name, values] of Object.entries(stores))
    for (const [key, value] of Object.entries(values))
      getStore(name, storage.preferences).set(key, JSON.stringify(value))
  getStore(SETTINGS_STORE, userData).set("windowIds", [WINDOW])
  getStore(SETTINGS_STORE, userData).set("firstLaunchOnboardingComplete", true)
  closeStores()
}

/** The language that the user has chosen in the app, or else that of the terminal. */
export function chosenLanguage() {
  try {
    const userData = userDataFolder()
    const stored = readFileSync(
      join(accountStorage(userData, savedAccount(userData)).preferences, GLOBAL_STORAGE),
      "utf8"
    )
    const language = recordOf(parseJson(String(recordOf(parseJson(stored))["language"])))
    return typeof language["locale"] === "string" ? language["locale"] : terminalLanguage
  } catch {
    // The app was never used here.
    return terminalLanguage
  }
}
