/*
 * Runs the workbench against a mocked desktop bridge and checks what the panel region shows for
 * web products without a cloud, and for a tool that is still running. The mocks record calls, so
 * the tests can also prove that no native view was requested.
 */
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { createDesktop, openWorkspace } from "#renderer/test/workspace.tsx"

const button = (name: string) => page.getByRole("button", { name, exact: true })
const sentence = page.getByText("这项功能由云端服务提供，连接云端后才能使用。")

test("with local services the web products say that they need a cloud, and open no native view", async () => {
  const { bridge, workspaceTabs } = createDesktop()
  const { shell, showSession } = await openWorkspace({ bridge: { ...bridge, workspaceTabs }, platform: {} })
  await showSession("ses_1")
  await button("学者档案").click()
  await expect.element(sentence).toBeVisible()

  await button("新建标签页").click()
  await expect.element(page.getByText("写作和审稿需连接云端。")).toBeVisible()
  expect(
    page
      .getByRole("menuitem")
      .elements()
      .map(({ textContent }) => textContent)
  ).toEqual(["LaTeX 项目", "浏览器"])
  // Leaves the scholar panel, whose identical sentence could otherwise satisfy the next check.
  await page.getByRole("menuitem", { name: "浏览器" }).click()

  // Simulates a link in an earlier conversation.
  shell.openSessionDocument({ module: "writing", id: "回复" })
  await expect.element(sentence).toBeVisible()
  // The page of this tab never loads without a cloud, so `loading` is false only because the tab
  // body resets it.
  expect(shell.workspace.activeTab()).toMatchObject({ targetID: "回复", loading: false })
  expect([bridge.show.mock.calls, workspaceTabs.open.mock.calls]).toEqual([[], []])
})

test("the agent's current step is shown beside another panel until the tool ends", async () => {
  const { bridge, workspaceTabs } = createDesktop()
  const { showSession } = await openWorkspace({ bridge: { ...bridge, workspaceTabs }, platform: {} })
  await showSession("ses_1")
  const call = { module: "writing", operationID: "op", documentID: "d", title: "撰写" } as const
  // The last step becomes the label of the activity button. With an empty list, the title 撰写 would
  // be shown instead.
  sendEvent("quorvel:tool-progress", { ...call, status: "running", steps: ["列提纲"] })
  await button("学者档案").click()
  await expect.element(button("列提纲")).toBeVisible()
  sendEvent("quorvel:tool-end", { module: "writing" })
  await expect.element(button("列提纲")).not.toBeInTheDocument()
})
