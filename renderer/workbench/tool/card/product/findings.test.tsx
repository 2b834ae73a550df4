import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { listenTo } from "#renderer/platform/event/window.ts"
import { mountParts, toolPart } from "#renderer/test/parts.tsx"
import { generatedImages } from "#renderer/workbench/tool/card/product/images.tsx"
import { registerQuorvelSessionTools } from "#renderer/workbench/tool/register.ts"
import { imageBillingText } from "#renderer/workbench/tool/summary/image-billing.ts"

const id = (last: string) => `6f1c2a34-0000-4000-8000-00000000000${last}`
const answering = (output: unknown) => ({ output: JSON.stringify(output) })

test("scholars are listed once each and open their profile", async () => {
  registerQuorvelSessionTools()
  const zhou = { profile_id: id("a"), name: "周岚", current_institution: "城市气候研究所", research_fields: ["热岛"] }
  const items = [zhou, zhou, { profile_id: "x", name: "无" }, { profile_id: id("b"), name: " " }]
  await mountParts([toolPart("1", "quorvel_action", { name: "scholar.search" }, answering({ data: { items } }))])
  const opened = vi.fn()
  const stop = listenTo("quorvel:scholar-open", opened)
  await page.getByRole("button", { expanded: false }).click()
  await page.getByRole("button", { name: /^查看学者主页/ }).click()
  expect(opened).toHaveBeenCalledExactlyOnceWith({
    location: { id: "chat", path: `/scholar/${id("a")}` },
    title: "周岚"
  })
  stop()
})

test("a roundtable that has broken off says so, and why", async () => {
  registerQuorvelSessionTools()
  const outcome = answering({ conversation_id: id("a"), status: "interrupted", notices: ["请核对原会话和账单"] })
  await mountParts([toolPart("1", "quorvel_scholar_roundtable", { topic: "碳汇" }, outcome)])
  await expect.element(page.getByText("操作未完成")).toBeVisible()
  await expect.element(page.getByText("请核对原会话和账单")).toBeVisible()
})

test("images are loaded only from public addresses", () => {
  const refused = ["http://a.org/x", "https://a.org:8443/x", "https://u:p@a.org/x", "https://10.0.0.1/x"]
  const local = [
    "https://nas.local/x",
    "https://x.localhost/x",
    "https://intranet/x",
    "https://[::1]/x",
    "javascript:1"
  ]
  const images = ["https://a.org/x", ...refused, ...local].map((url, index) => ({ id: `${index}`, url }))
  expect(generatedImages({ images })).toEqual([{ id: "0", url: "https://a.org/x", prompt: "" }])
})

test("a generated image is shown with its price, and one that can't be loaded warns against generating it again", async () => {
  registerQuorvelSessionTools()
  const input = { name: "writing.image_generate" }
  const { update } = await mountParts([toolPart("1", "quorvel_action", input, { status: "running" })])
  await expect.element(page.getByText("正在生成图片，生成完成后显示实际扣费…")).toBeVisible()
  const image = { id: "i", url: "https://pictures.invalid/1.png", prompt: "剖面图" }
  const done = toolPart(
    "1",
    "quorvel_action",
    input,
    answering({ ...image, billing_status: "Settled ", coins_charged: "3.50" })
  )
  update(({ part }) => (part["m"] = [done]))
  await expect.element(page.getByText(/不要因此重复生图/)).toBeVisible()
  await expect.element(page.getByText("已生成图片，已扣除 3.5 Varnet币")).toBeVisible()
})

test("a draft of slides is shown only while it waits for the user's confirmation", async () => {
  registerQuorvelSessionTools()
  const slides = [{ title: "为什么降温", bullets: ["蒸腾", "遮荫"], image_prompt: "街区" }]
  const answer = (status: string) =>
    answering({ slides_generation: { status, stage: "outline", draft: { slides, truncated: true } } })
  await mountParts([
    toolPart("1", "quorvel_writing_agent", {}, answer("awaiting_confirmation")),
    toolPart("2", "quorvel_writing_agent", {}, answer("saved"))
  ])
  await page.getByRole("button", { name: /大纲草稿/ }).click()
  await expect.element(page.getByRole("region", { name: "大纲草稿" }).getByText("配图：街区")).toBeVisible()
  expect(page.getByText("为什么降温").elements()).toHaveLength(1)
})

test.each<[object, string]>([
  [{ billing_status: "pending", cost_coins: 8 }, "预计使用 8 Varnet币，实际扣费待确认"],
  [{ billing_status: "skipped", coins_charged: 0 }, "本次未扣费（0 Varnet币）"],
  [{ billing_status: "pending", coins_charged: 5 }, "扣费金额待确认"]
])("the charge %j is shown as %s", (charge, text) => expect(imageBillingText(charge, "zh-Hans")).toBe(text))
