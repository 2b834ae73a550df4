// The workbench's frame, with simple replacements for the conversation, the panels and the desktop.

import { type JSX, onCleanup, onMount } from "solid-js"
import { expect, vi } from "vitest"
import { page } from "vitest/browser"
import type { DesktopAccount } from "#common/bridge/account.ts"
import type { WorkspaceTabEvent } from "#common/bridge/tabs.ts"
import type { ProductViewState } from "#common/bridge/views.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { ConversationToolsSlot } from "#renderer/session/documents/tools-slot.tsx"
import { type ShellSidebar, useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import type { LatexCanvasProps, WorkbenchBodies } from "#renderer/workbench/bodies.ts"
import { KnowledgeProvider } from "#renderer/workbench/knowledge-provider.tsx"
import type { WorkbenchBridge } from "#renderer/workbench/shell/bridge.ts"
import { ShellProvider, useShell } from "#renderer/workbench/shell/shell-context.ts"
import type { Shell } from "#renderer/workbench/shell/shell-controller.ts"
import { QuorvelWorkspace } from "#renderer/workbench/workspace.tsx"
import "#renderer/style.css"

/**
 * Also the account that `login` returns when a test starts with `null`, that is, signed out.
 */
const ACCOUNT: DesktopAccount = { userID: "user-1", backend: "https://b.test", account: "lin", name: "林知远" }

/**
 * Each body is reduced to the few elements by which a test can find it. `satisfies` checks them
 * against `WorkbenchBodies` but keeps their own types.
 */
export const STAND_INS = {
  files: () => <input aria-label="筛选文件" />,
  documents: () => (
    <>
      <h1>文档首页</h1>
      <input aria-label="搜索文档" data-main-field="" />
    </>
  ),
  knowledge: () => <p>文献</p>,
  browser: (props) => <p>网页 {props.scope}</p>,
  latex: { Canvas, Home: () => <p>项目列表</p> }
} satisfies WorkbenchBodies

/** Saving succeeds unless the text is "冲突". */
function Canvas(props: LatexCanvasProps) {
  const { immersive } = useShell()
  let field!: HTMLTextAreaElement
  let isDirty = false
  // Keeps the flag for the registered editor, which is asked for it, and reports the same value to
  // the workspace, which is told.
  function mark(dirty: boolean) {
    isDirty = dirty
    props.onWorkspaceState({ dirty, loading: false })
  }
  onMount(() => {
    mark(false)
    // For "冲突" the result is `false` and the text stays dirty. For any other text, the comma
    // expression first marks it clean and then gives `true`.
    const save = async () => field.value !== "冲突" && (mark(false), true)
    // Registering returns the function that undoes it, so the editor is unregistered together with
    // the component.
    onCleanup(props.registerEditor({ dirty: () => isDirty, save }))
    // Needs the mounted element, because `field` is assigned only during rendering.
    onCleanup(immersive.register({ module: "latex", id: props.projectID, element: field }))
  })
  return <textarea ref={field} aria-label={props.projectID} onInput={() => mark(true)} />
}

/** Records all calls, and accepts everything. */
export function createDesktop(account: DesktopAccount | null = ACCOUNT) {
  // Makes a new mock for each operation, so that their calls are counted separately.
  const done = () => vi.fn(async (..._: unknown[]) => {})
  // A test sends messages through these three channels, which the page receives through the
  // `subscribe` functions below.
  const tabEvents = createChannel<WorkspaceTabEvent>()
  const viewStates = createChannel<ProductViewState>()
  const shownDocuments = createChannel<{ documentID: string }>()
  const bridge = {
    info: async () => ({ environment: "test", account, release: { version: "1.0.0" } }),
    subscribeAccount: () => () => {},
    login: vi.fn(async () => ({ ok: true, value: ACCOUNT })),
    entryStage: done(),
    show: done(),
    hide: done(),
    resize: done(),
    subscribe: viewStates.subscribe,
    writing: {
      subscribe: shownDocuments.subscribe,
      refresh: done(),
      documents: vi.fn(async () => ({ ok: true, value: [{ id: "首篇" }] }))
    },
    word: {
      select: vi.fn(async (..._: unknown[]) => ({ ok: true })),
      execute: vi.fn(async (_: object): Promise<object> => ({ ok: true, value: { document: { id: "new" } } }))
    }
  }
  const workspaceTabs = {
    open: vi.fn(async (..._: unknown[]) => true),
    activate: done(),
    resize: done(),
    refresh: done(),
    hide: done(),
    close: vi.fn(async () => true),
    subscribe: tabEvents.subscribe
  }
  return { bridge, workspaceTabs, tabEvents, viewStates, shownDocuments }
}

/**
 * Passes each message synchronously to the present listeners. A message without listeners is lost,
 * and a function that subscribes twice is called once, because the listeners are a set.
 */
function createChannel<Message>() {
  const listeners = new Set<(message: Message) => void>()
  return {
    send: (message: Message) => listeners.forEach((tell) => tell(message)),
    subscribe(tell: (message: Message) => void) {
      listeners.add(tell)
      return () => void listeners.delete(tell)
    }
  }
}

interface WorkspaceOptions {
  bodies?: WorkbenchBodies
  /** Only the operations that the test needs. */
  bridge?: object
  conversation?: () => JSX.Element
  /** The default is a window with a cloud. */
  platform?: Partial<Platform>
}

/**
 * Opens the workspace in a window of 1280 × 800 pixels and resolves when the shell is ready.
 * Without `bridge`, the shell gets none, as in a plain browser.
 */
export async function openWorkspace({
  bodies = STAND_INS,
  bridge,
  conversation = Conversation,
  platform = { webProducts: true }
}: WorkspaceOptions = {}) {
  // Must precede mounting, or the shell could start with what an earlier test has stored.
  localStorage.clear()
  await page.viewport(1280, 800)
  let shell!: Shell
  let sidebar: ShellSidebar | undefined
  // Reads the sidebar's state where a page would read it, inside the workspace, and then renders
  // the conversation.
  const Pages = () => ((sidebar = useShellSidebar()), conversation())
  function Frame() {
    // Hands the shell to the test. It is available only below `ShellProvider`, so `Frame` is a
    // component of its own.
    shell = useShell()
    return (
      <KnowledgeProvider>
        <QuorvelWorkspace bodies={bodies} entry={() => <h1>欢迎</h1>}>
          <Pages />
        </QuorvelWorkspace>
      </KnowledgeProvider>
    )
  }
  const { container } = await mount(
    () => (
      <ShellProvider bridge={bridge as WorkbenchBridge | undefined}>
        <Frame />
      </ShellProvider>
    ),
    { platform: createTestPlatform(platform) }
  )
  container.style.height = "100vh"
  // Without this wait, a test could act on a shell that is still starting.
  await expect.poll(() => shell.state.ready).toBe(true)

  // Announces a session as the conversation does, with a window event, and waits until the shell
  // has taken over its id.
  async function showSession(id: string) {
    sendEvent("quorvel:session-changed", { id, directory: "/论文" })
    await expect.poll(() => shell.state.conversationID).toBe(id)
  }
  // `sidebar` is read at this moment, so it is undefined if the workspace hasn't rendered its
  // pages by now.
  return { shell, sidebar, showSession }
}

const Conversation = () => (
  <main style={{ flex: 1 }}>
    <ConversationToolsSlot />
    <textarea aria-label="消息" />
  </main>
)
