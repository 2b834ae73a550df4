import { expect, onTestFinished, test } from "vitest"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createNotices } from "#renderer/sync/directory/notices.ts"
import { mountValue } from "#renderer/test/platform.tsx"

test("each server whose models can't be loaded has its own notice with a retry", async () => {
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const retried: string[] = []
  for (const server of ["a", "b"]) {
    const { value: notices } = await mountValue(() => createNotices(useLanguage().t, server, () => false))
    notices.providersFailed(new Error("no"), async () => void retried.push(server))
  }
  for (const { onClick } of toasts().flatMap((toast) => toast.options().actions ?? []))
    if (onClick !== "dismiss") onClick()
  expect(retried.toSorted()).toEqual(["a", "b"])
})

test("a missing directory is not reported as a failure to load the models", async () => {
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const { value: notices } = await mountValue(() => createNotices(useLanguage().t, "a", () => false))
  const body = { name: "BadRequest", data: { message: "No such folder: /论文" } }
  const failure = new Error(body.data.message, { cause: { body } })
  notices.providersFailed(failure, async () => undefined)
  notices.directoryFailed("/论文", failure)
  expect(toasts().map((toast) => toast.options().title)).toEqual(["无法加载“论文”"])
})
