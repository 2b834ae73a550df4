// The area below a conversation, with its commands, on a real server and without a timeline.

import type { JSX } from "solid-js"
import { expect } from "vitest"
import { page } from "vitest/browser"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { useSessionCommands } from "#renderer/session/actions/commands.ts"
import { createSessionPageActions, type SessionPageActions } from "#renderer/session/actions/session-actions.ts"
import { createSessionPageComposer } from "#renderer/session/composer/page-composer.tsx"
import { type ShellSidebar, ShellSidebarProvider } from "#renderer/state/shell-sidebar.ts"
import { openComposer } from "#renderer/test/prompt.tsx"
import type { TestServer } from "#renderer/test/server.ts"
import "#renderer/style.css"

export const SLOW = { timeout: 20_000 }

interface DocksSetup {
  platform?: Platform
  beside?: () => JSX.Element
  /** The parts of the surrounding workbench that the docks use. */
  workbench?: Partial<ShellSidebar>
}

export async function openDocks(
  server: TestServer,
  sessionID: string,
  { beside, workbench = { authorized: () => false }, ...setup }: DocksSetup = {}
) {
  let made!: { actions: SessionPageActions; run: (id: string) => void }
  function view() {
    const actions = createSessionPageActions({ resumeScroll() {}, setActiveMessage() {} })
    useSessionCommands({ actions })
    made = { actions, run: useCommand().trigger }
    const scroll = { resume() {}, element: () => undefined, markGesture() {} }
    const composer = createSessionPageComposer({
      actions,
      scroll,
      element: () => undefined,
      ready: () => true,
      centered: () => true
    })
    return [
      beside?.(),
      <ShellSidebarProvider value={workbench as ShellSidebar}>{composer.createRegion()}</ShellSidebarProvider>
    ]
  }
  const opened = await openComposer(server, { ...setup, sessionID, view })
  await expect.poll(() => opened.sync().data.message[sessionID], SLOW).toBeDefined()
  return { ...opened, ...made, isWorking: () => opened.sync().data.session_working(sessionID) }
}

export const button = (name: string) => page.getByRole("button", { name, exact: true })

export const toastTitles = () => toasts().map((toast) => toast.options().title)

/** A `fetch` that passes requests to `intercept` if their method and path match the pattern. */
export const interceptFetch =
  (pattern: RegExp, intercept: (pass: () => Promise<Response>) => Promise<Response>): typeof fetch =>
  (input, init) => {
    const request = new Request(input, init)
    const pass = () => fetch(request)
    return pattern.test(`${request.method} ${new URL(request.url).pathname}`) ? intercept(pass) : pass()
  }
