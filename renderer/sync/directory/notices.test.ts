/*
 * Feeds failures to `createNotices` and compares the toasts that result, together with the retries
 * and reloads they trigger. Each test mounts its own notices, but the toasts are in a list shared
 * by the tests, so each one dismisses what is left when it finishes. The expected texts are
 * Chinese, so they depend on the language that `useLanguage` yields here.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createNotices } from "#renderer/sync/directory/notices.ts"
import { mountValue } from "#renderer/test/platform.tsx"

test("each server whose models can't be loaded has its own notice with a retry", async () => {
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const retried: string[] = []
  for (const server of ["a", "b"]) {
    const { value: notices } = await mountValue(() =>
      createNotices(useLanguage().t, server, { isStreamLost: () => false, reload: () => {} })
    )
    notices.reportProvidersFailure(new Error("no"), async () => void retried.push(server))
  }
  // An action's `onClick` is either a function or the word "dismiss", so only the retries are
  // called.
  for (const { onClick } of toasts().flatMap((toast) => toast.options().actions ?? []))
    if (onClick !== "dismiss") onClick()
  expect(retried.toSorted()).toEqual(["a", "b"])
})

test("a missing directory has one notice, which stays until it can be loaded again", async () => {
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const { value: notices } = await mountValue(() =>
    createNotices(useLanguage().t, "a", { isStreamLost: () => false, reload: () => {} })
  )
  const body = { name: "BadRequest", data: { message: "No such folder: /论文", folder: "/论文" } }
  const failure = new Error(body.data.message, { cause: { body } })
  // This report returns without a toast because the cause is correctable. The next two both pass
  // through `reportCorrectableFailure` with the same directory, title and text, and have to end as
  // one toast.
  notices.reportProvidersFailure(failure, async () => undefined)
  notices.reportSessionsFailure("/论文", failure)
  notices.reportDirectoryFailure("/论文", failure)
  expect(toasts().map((toast) => toast.options())).toMatchObject([
    {
      title: "无法加载“论文”",
      description: expect.stringMatching(/^找不到文件夹 \/论文，.*一切照常。$/),
      persistent: true
    }
  ])
  notices.clearCorrectedFailure("/论文")
  expect(toasts()).toEqual([])
})

test("a mistake in a configuration file has one notice until the file is corrected, then everything is loaded again", async () => {
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const reload = vi.fn()
  const { value: notices } = await mountValue(() =>
    createNotices(useLanguage().t, "a", { isStreamLost: () => false, reload })
  )
  const body = {
    name: "ConfigJsonError",
    data: { path: "/论文/kestrune.json", message: "--- Errors ---\nCommaExpected at line 3, column 5" }
  }
  const failure = new Error("", { cause: { body } })
  notices.reportServerFailure(failure)
  notices.reportSessionsFailure("/论文", failure)
  notices.reportProvidersFailure(failure, async () => undefined)
  notices.reportDirectoryFailure("/论文", failure)
  expect(toasts().map((toast) => toast.options())).toMatchObject([
    { description: "配置文件 /论文/kestrune.json 在第 3 行第 5 列附近有语法错误", persistent: true }
  ])
  // No lasting notice is stored under this directory, so the call returns before it dismisses or
  // reloads anything.
  notices.clearCorrectedFailure("/别的项目")
  expect([toasts().length, reload.mock.calls.length]).toEqual([1, 0])
  notices.clearCorrectedFailure("/论文")
  expect([toasts().length, reload.mock.calls.length]).toEqual([0, 1])
})

test("a directory has one notice about its mistaken settings, which follows their corrections until it is closed", async () => {
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const { value: notices } = await mountValue(() =>
    createNotices(useLanguage().t, "a", { isStreamLost: () => false, reload: () => {} })
  )
  const [first, ...others] = ["甲", "乙", "丙", "丁"].map((name) => ({
    name: "ConfigInvalidError" as const,
    data: { path: `/论文/${name}.md`, issues: [{ message: "Expected object", path: ["tools"] }] }
  }))
  const shown = () => toasts().map((toast) => toast.options().description)
  notices.reportLeftOut("/论文", [first!])
  // The first problem is already recorded under the open notice and so stays in it. Of the four,
  // two are named and 4 - 2 = 2 are counted in the last line.
  notices.reportLeftOut("/论文", [first!, ...others])
  expect(shown()).toEqual([expect.stringMatching(/^配置文件甲\.md 有误：.*tools.*\n.*乙.*\n另有 2 处有误$/)])
  notices.reportLeftOut("/论文", others)
  expect(shown()).toEqual([expect.stringMatching(/乙.*\n.*丙.*\n另有 1 处有误$/)])
  dismissToast(toasts()[0]!.id)
  // These problems are still recorded under the closed notice. None is left to name, so no toast
  // opens.
  notices.reportLeftOut("/论文", others)
  expect(shown()).toEqual([])
  // The first problem had left the notice as corrected, but its record remains, so its return is
  // silent too.
  notices.reportLeftOut("/论文", [first!, ...others])
  notices.reportLeftOut("/论文", [])
  expect(shown()).toEqual([])
})
