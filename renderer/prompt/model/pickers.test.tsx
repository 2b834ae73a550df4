import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { Button } from "#renderer/kit/control/button.tsx"
import { useComposerCommands } from "#renderer/prompt/composer/commands.ts"
import { createPromptInputController } from "#renderer/prompt/composer/controls.ts"
import { ModelSelectorPopover } from "#renderer/prompt/model/model-popover.tsx"
import { createPromptModelSelection } from "#renderer/prompt/model/selection.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import { useSessionKey } from "#renderer/state/route/session.ts"
import { openComposer } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"

vi.setConfig({ testTimeout: 60_000 })

const provider = (name: string, models: Record<string, string>) => ({
  name,
  options: { baseURL: "http://127.0.0.1:9/v1", apiKey: "k" },
  models: Object.fromEntries(Object.entries(models).map(([id, name]) => [id, { name }]))
})

async function open() {
  const providers = {
    campus: provider("校园网关", { long: "长文模型 (latest)" }),
    deepseek: provider("DeepSeek", { reasoner: "DeepSeek Reasoner", chat: "DeepSeek Chat" })
  }
  const server = await startServer({ config: { provider: providers, model: "deepseek/reasoner" } })
  const onClose = vi.fn(() => composer.element.focus())
  function view() {
    const { agent } = useLocal()
    const model = createPromptModelSelection({ agent: agent.current, selectedAgent: agent.selected })
    const controls = createPromptInputController({ ...useSessionKey(), sessionID: () => undefined, model })
    useComposerCommands({ model })
    return (
      <ModelSelectorPopover
        model={model}
        onClose={onClose}
        trigger={(props) => (
          <Button {...props} disabled={controls().model.loading}>
            {model.current()?.name}
          </Button>
        )}
      />
    )
  }
  const composer = await openComposer(server, { view })
  return { composer, onClose }
}

const highlighted = () => document.querySelector("[role=option][data-highlighted]")?.textContent

test("the popover can be searched and used by keyboard, and a draft stores the choice", async () => {
  const { composer, onClose } = await open()
  await page.getByRole("button", { name: "DeepSeek Reasoner" }).click()
  await expect.element(page.getByRole("combobox")).toHaveFocus()
  expect(highlighted()).toBe("DeepSeek Reasoner")
  await userEvent.keyboard("{ArrowUp}{ArrowUp}")
  expect(highlighted()).toBe("管理模型")
  await userEvent.keyboard("{ArrowDown}")
  expect(highlighted()).toBe("DeepSeek Chat")

  page.getByRole("dialog").element().focus()
  await userEvent.keyboard("zz")
  await expect.element(page.getByRole("combobox")).toHaveValue("zz")
  expect(highlighted()).toBe("管理模型")
  await page.getByRole("combobox").fill("校园 长文")
  await userEvent.keyboard("{Enter}")
  await expect.poll(() => onClose.mock.calls.length).toBe(1)
  await expect.element(composer.element).toHaveFocus()
  expect(composer.prompt.model.current()).toEqual({ providerID: "campus", modelID: "long" })

  await page.getByRole("button", { name: "长文模型" }).click()
  await expect.element(page.getByRole("combobox")).toHaveValue("")
  await userEvent.keyboard("{Escape}")
  await expect.poll(() => onClose.mock.calls.length).toBe(2)
  await expect.element(composer.element).toHaveFocus()
})

test("the shortcut opens the dialog, which closes after a choice", async () => {
  await open()
  await userEvent.keyboard("{Control>}'{/Control}")
  await expect.element(page.getByPlaceholder("搜索模型")).toHaveFocus()
  await userEvent.keyboard("chat{Enter}")
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  await expect.element(page.getByRole("button", { name: "DeepSeek Chat" })).toBeVisible()
})

test("sending without a model opens the dialog for connecting a provider, and keeps the prompt", async () => {
  const composer = await openComposer(await startServer({ config: { enabled_providers: ["nobody"] } }))
  composer.type("你好")
  await composer.handleSubmit()
  await expect.element(page.getByRole("dialog", { name: "连接服务商" })).toBeVisible()
  expect([composer.text(), composer.history]).toEqual(["你好", []])
})
