/*
 * Checks both designs of the model dialog with the same steps, since they share the logic but
 * filter in different places.
 */
import { expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { DialogManageModels } from "#renderer/dialogs/model/classic.tsx"
import { DialogModelVisibility } from "#renderer/dialogs/model/manage.tsx"
import { toModelKey } from "#renderer/state/model/key.ts"
import { openDialog } from "#renderer/test/dialog.tsx"
import { startServer } from "#renderer/test/server.ts"

test.for([
  ["workbench", DialogModelVisibility],
  ["classic", DialogManageModels]
] as const)("in the %s design a provider's switch also applies to models that a search hides", async ([, Dialog]) => {
  const campus = {
    name: "校内",
    npm: "@ai-sdk/openai-compatible",
    options: { baseURL: "http://127.0.0.1:1" },
    models: { a: { name: "润色" }, b: { name: "翻译" } }
  }
  // Only this provider is enabled, so the expected lists hold just its two models.
  const { models } = await openDialog(
    await startServer({ config: { provider: { campus }, enabled_providers: ["campus"] } }),
    () => <Dialog />
  )
  const visible = () => models.list().flatMap((model) => (models.visible(toModelKey(model)) ? model.name : []))
  // Hides one of the two models. The provider's switch then has to be off, as it stands for all of
  // them.
  await page.getByText("润色").first().click()
  await expect.element(page.getByRole("switch", { name: "校内" })).not.toBeChecked()
  expect(visible()).toEqual(["翻译"])

  await page.getByPlaceholder("搜索模型").fill("翻译")
  await expect.element(page.getByText("润色")).not.toBeInTheDocument()
  await userEvent.type(page.getByRole("switch", { name: "校内" }), " ")
  // 润色 is visible again although the search for 翻译 had removed it from the dialog.
  expect(visible()).toEqual(["润色", "翻译"])
})
