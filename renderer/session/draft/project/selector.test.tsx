import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { createPromptProjectControls } from "#renderer/prompt/composer/project.ts"
import { openComposer } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createPromptProjectController } from "./controller.ts"
import { PromptProjectAddButton } from "./selector.tsx"

test("a draft names its folder also where no project was ever opened", async () => {
  const server = await startServer()
  const view = () => {
    const controller = createPromptProjectController({ controls: createPromptProjectControls(), onDone() {} })
    return <PromptProjectAddButton controller={controller} />
  }
  await openComposer(server, { view })
  await expect.element(page.getByTitle(server.directory).getByText("论文", { exact: true })).toBeVisible()
})
