// A page with a prompt that can be sent to a real server, without an editor.

import { useLocation, useNavigate } from "@solidjs/router"
import { createRoot, type JSX, type ParentProps } from "solid-js"
import { expect, onTestFinished } from "vitest"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { registerEditor } from "#renderer/prompt/composer/handle.ts"
import { type ComposerOptions, createPromptSubmit, useTargetServer } from "#renderer/prompt/send/submit.ts"
import { promptText, textPart } from "#renderer/prompt/state/parts.ts"
import { PromptProvider, usePrompt } from "#renderer/prompt/state/prompt.ts"
import { sessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import type { TestServer } from "#renderer/test/server.ts"
import { pageOn } from "#renderer/test/state.tsx"

/**
 * Opens a session's page on a real server with a prompt, where a plain element takes the place of
 * the editor. The page is mounted first, because the hooks that give access to the prompt, the
 * tabs and the synced data work only inside its providers. After that a draft is created if no
 * session was named, and the directory and the prompt are awaited. The result lets a test type,
 * send, and read back what was added to the history.
 */
export interface ComposerSetup extends ComposerOptions {
  /** If absent, a new draft is created. */
  sessionID?: string
  platform?: Platform
  view?: () => JSX.Element
}

export async function openComposer(server: TestServer, setup: ComposerSetup = {}) {
  const key = ServerConnection.key(server.connection)
  // Without a session there is no address, and the router starts at "/".
  const Page = pageOn(server, setup.sessionID && sessionHref(key, setup.sessionID))
  const wrapper = (props: ParentProps) => (
    <DialogProvider>
      <Page>
        <PromptProvider>{props.children}</PromptProvider>
      </Page>
    </DialogProvider>
  )
  // Assigned while the view runs, which `mount` waits for, so it can be used after that line.
  let page!: ReturnType<typeof useComposer>
  const view = () => {
    page = useComposer(setup)
    return [page.element, setup.view?.()]
  }
  const { unmount, platform } = await mount(view, { wrapper, platform: setup.platform ?? createTestPlatform() })
  // The toasts don't belong to the mounted page, so they would otherwise still be there in the
  // next test.
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))

  if (!setup.sessionID) await page.tabs.newDraft({ server: key, directory: server.directory })
  // The data comes from a real server, so this waits longer than a poll does by default.
  await expect.poll(() => page.sync().data.status, { timeout: 20_000 }).toBe("complete")
  await page.prompt.ready.promise
  return { ...page, platform, unmount, show: (sessionID: string) => page.navigate(sessionHref(key, sessionID)) }
}

function useComposer(options: ComposerOptions) {
  const prompt = usePrompt()
  const history: string[] = []
  // A <div> can take the focus only if it has a `tabIndex`.
  const element = Object.assign(document.createElement("div"), { tabIndex: 0 })
  const handle = { element, focus: () => element.focus(), caret: () => undefined, setCaret() {} }
  const submission = createPromptSubmit({
    ...options,
    prompt,
    editor: () => handle,
    // The history is a plain array of texts, which a test can read after sending.
    addToHistory: (parts) => history.push(promptText(parts))
  })
  return {
    ...submission,
    prompt,
    history,
    element,
    // Replaces the whole prompt by one text. The second argument is the position after the last
    // character, such as 2 for "你好".
    type: (text: string) => prompt.set([textPart(text)], text.length),
    text: () => promptText(prompt.current()),
    tabs: useTabs(),
    sync: useSync(),
    server: useTargetServer(),
    location: useLocation(),
    navigate: useNavigate()
  }
}

/** Adds a plain message box to a page without one. */
export function addMessageBox() {
  const element = document.body.appendChild(document.createElement("textarea"))
  onTestFinished(() => element.remove())
  // The registration happens outside of any component, so it gets a root of its own, which is
  // disposed when the test ends.
  createRoot((dispose) => {
    onTestFinished(dispose)
    registerEditor({ element, focus: () => element.focus(), caret: () => 0, setCaret() {} })
  })
  return element
}

/** Returns the user messages that the server has stored, with their parts. */
export const userMessages = async (server: TestServer, sessionID: string) =>
  (await server.client.session.messages({ sessionID })).data.filter(({ info }) => info.role === "user")
