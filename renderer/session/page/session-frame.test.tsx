import { createSignal, Show } from "solid-js"
import { expect, test } from "vitest"
import { SessionLoading, SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import { type ShellSidebar, ShellSidebarProvider } from "#renderer/state/shell-sidebar.ts"
import { mount } from "#renderer/test/platform.tsx"

test("a loader appears after a delay, and at once if it replaces another one", async () => {
  const [isNext, setNext] = createSignal(false)
  const { container } = await mount(() => (
    <>
      <Show when={isNext()}>
        <SessionLoading />
      </Show>
      <Show when={!isNext()}>
        <SessionLoading />
      </Show>
    </>
  ))
  expect(container.textContent).toBe("")
  await expect.poll(() => container.textContent).toBe("正在加载对话…")
  setNext(true)
  expect(container.textContent).toBe("正在加载对话…")
})

test("while a conversation loads, the workbench's navigation is positioned inside the conversation's frame", async () => {
  let host: HTMLElement | undefined
  const sidebar = { toolsHost: () => host, setToolsHost: (element?: HTMLElement) => void (host = element) }
  await mount(() => (
    <ShellSidebarProvider value={sidebar as ShellSidebar}>
      <SessionPanelFrame>
        <SessionLoading />
      </SessionPanelFrame>
    </ShellSidebarProvider>
  ))
  expect(host?.offsetParent).toBe(document.querySelector('[data-component="session-panel"]'))
})
