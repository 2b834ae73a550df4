import { expect, test } from "vitest"
import type { FilePart } from "#common/records/message.ts"
import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { mountParts, toolPart } from "#renderer/test/parts.tsx"
import { textPart, userMessage } from "#renderer/test/records.ts"
import { UserMessageDisplay } from "#renderer/timeline/message/user.tsx"

const model = (name: string, image: boolean) => ({ name, capabilities: { input: { image } } }) as ProviderModel
const models = { m1: model("GLM-5", false), "lab/m2": model("Kimi (latest)", true) }
const all = new Map([["scripted", { models } as unknown as ProviderInfo]])

const url = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='60' height='40'/>"
const picture = (messageID: string, refused?: FilePart["refused"], mime = "image/svg+xml"): FilePart => ({
  id: "f",
  sessionID: "s",
  messageID,
  type: "file",
  mime,
  url,
  ...(refused && { refused })
})

const blind = "GLM-5 看不到图片。需要看图时，请换一个模型。"
test.each([
  ["image/svg+xml", "m1", undefined, blind],
  ["image/svg+xml", "lab/m2", undefined, undefined],
  ["application/pdf", "m1", undefined, undefined],
  [
    "application/pdf",
    "lab/m2",
    { "scripted/lab/m2": "no" },
    "Kimi 无法直接查看文件，因为模型服务拒绝了它。可以换一个模型试试。"
  ],
  [
    "image/svg+xml",
    "lab/m2",
    { "scripted/lab/m2": "no", "gone/m3": "no" },
    "Kimi和m3 看不到图片，因为模型服务拒绝了它。可以换一个模型试试。"
  ]
])("under a file of type %s for %s that was refused by %j stands: %s", async (mime, modelID, refused, note) => {
  const message = { ...userMessage("u", 1), model: { providerID: "scripted", modelID } }
  const parts = [textPart("t", "u", "看图"), picture("u", refused, mime)]
  const view = () => (
    <DialogProvider>
      <UserMessageDisplay message={message} parts={parts} comments={[]} />
    </DialogProvider>
  )
  const { container, update } = await mountParts([], { around: view })
  update((draft) => {
    draft.provider = { ...draft.provider, all }
    draft.message["s"] = [message]
  })
  await expect.poll(() => container.querySelector("p")?.textContent).toBe(note)
})

test("the pictures of a tool, too, tell that the model hasn't seen them", async () => {
  const call = toolPart("a", "lab_chart", {}, { attachments: [picture("m")] })
  const { container, update } = await mountParts([call], {
    around: (cards) => <DialogProvider>{cards()}</DialogProvider>
  })
  update((draft) => (draft.provider = { ...draft.provider, all }))
  await expect.poll(() => container.querySelector("p")?.textContent).toBe(blind)
})
