// The real message box on a real server, and the actions of a user.

import { useParams } from "@solidjs/router"
import type { Component } from "solid-js"
import { Dynamic } from "solid-js/web"
import { expect } from "vitest"
import { page, userEvent } from "vitest/browser"
import { toasts } from "#renderer/kit/toast/toast.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { PromptInput } from "#renderer/prompt/classic/input.tsx"
import { useComposerCommands } from "#renderer/prompt/composer/commands.ts"
import { createPromptInputController } from "#renderer/prompt/composer/controls.ts"
import { type PromptInputOptions, usePromptController } from "#renderer/prompt/editor/use-controller.ts"
import { PromptInputComposer } from "#renderer/prompt/editor/view/composer.tsx"
import { useSessionKey } from "#renderer/state/route/session.ts"
import { type ImmersiveDock, type ShellSidebar, ShellSidebarProvider } from "#renderer/state/shell-sidebar.ts"
import { openComposer, userMessages } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"
import "#renderer/style.css"

interface EditorSetup extends Pick<PromptInputOptions, "beforeSubmit"> {
  classic?: boolean
  /** Opens a draft instead of a session. */
  draft?: boolean
  files?: Record<string, string>
  platform?: Platform
  immersive?: ImmersiveDock
  beside?: Component
}

export async function openEditor(setup: EditorSetup = {}) {
  const server = await startServer({ files: { "docs/a.md": "甲", "引言.tex": "乙", ...setup.files } })
  const sessionID = setup.draft ? "" : await createSession(server, { title: "草稿" })
  const view = () => (
    <ShellSidebarProvider value={{ immersive: setup.immersive } as ShellSidebar}>
      <Composer {...setup} />
      <Dynamic component={setup.beside} />
    </ShellSidebarProvider>
  )
  const composer = await openComposer(server, { ...setup, sessionID, view })
  const editor = page.getByRole("textbox", { name: "消息" })
  await userEvent.click(editor)
  await expect.element(page.getByRole("button", { disabled: false }).filter({ hasText: /m1/i })).toBeVisible()

  return {
    ...composer,
    server,
    editor,
    /** Returns the parts of each user message that the server has stored. */
    sent: async () => (await userMessages(server, sessionID)).map(({ parts }) => parts),
    notices: () => toasts().map(({ options }) => options().title ?? options().description),
    paste: (...content: (string | File)[]) =>
      editor
        .element()
        .dispatchEvent(
          new ClipboardEvent("paste", { clipboardData: transfer(content), bubbles: true, cancelable: true })
        ),
    drop: (...content: (string | File)[]) =>
      document.body.dispatchEvent(
        new DragEvent("drop", { dataTransfer: transfer(content), bubbles: true, cancelable: true })
      )
  }
}

function Composer(props: EditorSetup) {
  const params = useParams()
  useComposerCommands()
  const controls = createPromptInputController({
    sessionKey: useSessionKey().sessionKey,
    sessionID: () => params["id"]
  })
  const options: PromptInputOptions = {
    get controls() {
      return controls()
    },
    get beforeSubmit() {
      return props.beforeSubmit
    }
  }
  return (
    <div style={{ "margin-top": "50vh" }}>
      <Dynamic component={props.classic ? PromptInput : CurrentInput} {...options} />
    </div>
  )
}

function CurrentInput(props: PromptInputOptions) {
  const controller = usePromptController(props)
  return <PromptInputComposer controller={controller} />
}

function transfer(content: readonly (string | File)[]) {
  const data = new DataTransfer()
  for (const item of content) {
    if (item instanceof File) data.items.add(item)
    else data.setData("text/plain", item)
  }
  return data
}
