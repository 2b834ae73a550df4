/*
 * Renders the add button with a controller of its own in a composer, and checks how it names the
 * place where the draft will start. One test uses an ordinary folder, the other a folder made by
 * the app.
 */
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { createPromptProjectController } from "#renderer/session/draft/project/draft-project-controller.ts"
import { createPromptProjectControls } from "#renderer/session/draft/project/prompt-project.ts"
import { PromptProjectAddButton } from "#renderer/session/draft/project/selector.tsx"
import { openComposer } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"

function view() {
  const controller = createPromptProjectController({ controls: createPromptProjectControls(), onDone() {} })
  return <PromptProjectAddButton controller={controller} />
}

// With no project selected, the label falls back to the draft's own directory.
test("a draft shows the name of its folder even if no project was ever opened", async () => {
  const server = await startServer()
  await openComposer(server, { view })
  await expect.element(page.getByTitle(server.directory).getByText("论文", { exact: true })).toBeVisible()
})

test("the name of a folder created by the app is never shown", async () => {
  const made = "workspaces/90d4e00e-52e9-4ac0-9b27-9020e61ef178"
  const server = await startServer({ files: { [`${made}/a.md`]: "" } })
  // The draft starts directly in the made folder, so the button must show the managed label
  // instead of a name taken from the path.
  await openComposer({ ...server, directory: `${server.directory}/${made}` }, { view })
  await expect.element(page.getByRole("button")).toHaveTextContent("不使用项目")
})
