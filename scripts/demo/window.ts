// Opens the app on a sample project, with a scripted model and without an account. The first conversation is created
// before the window opens.

import { rm } from "node:fs/promises"
import { join } from "node:path"
import { createInterface } from "node:readline"
import { createKestruneClient } from "#common/client/client.ts"
import { serverFlags } from "#common/node/server-flags.ts"
import { accountStorage } from "#desktop/shell/storage/account/layout.ts"
import { savedAccount } from "#desktop/shell/storage/account/saved-account.ts"
import { buildForStart } from "#scripts/build/build.ts"
import { type Home, makeHome, storeDemoState } from "#scripts/demo/home.ts"
import { openScriptedModel } from "#scripts/demo/model.ts"
import type { Sample } from "#scripts/demo/sample/sample.ts"
import { INTERRUPTED, run } from "#scripts/run.ts"
import { signInBeforehand } from "#test/sign-in.ts"

const root = join(import.meta.dirname, "../..")

/** Returns the exit code of the app after its window was closed and the demo's files were removed. */
export async function showWindow(sample: Sample, locale: string, args: string[]) {
  await buildForStart().catch((error: Error) => {
    console.error(error.message)
    process.exit(1)
  })
  // Ctrl+C must not end this process before it has removed the home folder.
  let interrupted = false
  const interrupt = () => void (interrupted = true)
  process.on("SIGINT", interrupt).on("SIGTERM", interrupt).on("SIGHUP", interrupt)
  const model = await openScriptedModel(sample)
  const home = makeHome(sample, model.url)
  try {
    await signInBeforehand(home.userData)
    await storeDemoState(home, await createConversation(home, sample), locale)
    if (interrupted) return INTERRUPTED
    model.speech.slow = true
    const openArgs = [join(root, "scripts/desktop/open.ts"), root, ...args, `--user-data-dir=${home.userData}`]
    return await run(process.execPath, openArgs, { env: home.env }).ended
  } catch (error) {
    // Ctrl+C has also ended the server that creates the conversation.
    if (interrupted) return INTERRUPTED
    throw error
  } finally {
    await model.close()
    await rm(home.root, { recursive: true, force: true, maxRetries: 10 })
  }
}

async function createConversation({ userData, project, env }: Home, { opening }: Sample) {
  const { environment } = accountStorage(userData, savedAccount(userData))
  const server = run(process.execPath, [...serverFlags, join(root, "dist/main.js"), "--port", "0"], {
    env: { ...env, ...environment },
    stdio: ["ignore", "pipe", "inherit"]
  })
  try {
    for await (const line of createInterface(server.child.stdout!)) {
      const baseUrl = /http:\S+/.exec(line)?.[0]
      if (!baseUrl) continue
      const client = createKestruneClient({ baseUrl, directory: project, throwOnError: true })
      const { data: session } = await client.session.create()
      for (const text of opening)
        await client.session.prompt({ sessionID: session.id, parts: [{ type: "text", text }] })
      return session.id
    }
    throw new Error("The server has ended before it was ready.")
  } finally {
    server.end()
    await server.ended
  }
}
