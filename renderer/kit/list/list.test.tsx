/*
 * Checks grouping and filtering on plain data first, then a mounted List in a real browser page,
 * driven by keyboard, pointer and an input method. The mounted tests read the outcome from the
 * page: the texts of the rows, the row marked as active, and the calls that reach an onSelect spy.
 * Items come as an array, a signal or a search function that returns promises, so results that
 * change or arrive late are covered too. Steps within a test build on each other, because filter,
 * focus and active row carry over.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { arrangeItems } from "#renderer/kit/list/groups.ts"
import { findByKey } from "#renderer/kit/list/list-controller.ts"
import { List } from "#renderer/kit/list/list.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { inputMethod, mouse, waitForFrames } from "#renderer/test/pointer.ts"

const active = () => document.querySelector('[data-active="true"]')?.textContent
const rows = () => [...document.querySelectorAll('[data-slot="list-item"]')].map((row) => row.textContent)

test.each([
  ["", ["引言: 引言.tex,引言草稿.md", "方法: 方法.tex", ": 新建"]],
  ["引稿", ["引言: 引言草稿.md", ": 新建"]],
  ["方法", ["方法: 方法.tex", ": 新建"]],
  ["MD", ["引言: 引言草稿.md", ": 新建"]],
  ["无", [": 新建"]]
])("the filter %j gives %j", (filter, expected) => {
  // The entry without a part stands before 引言草稿.md here, yet its group is expected last when a
  // filter such as 引稿 is set.
  const files = [
    ["引言.tex", "引言"],
    ["方法.tex", "方法"],
    ["新建", ""],
    ["引言草稿.md", "引言"]
  ].map(([name, part = ""]) => ({ file: { name }, part }))
  const groups = arrangeItems(files, filter, {
    filterKeys: ["file.name"],
    // Exempts 新建 from the filter, which is why even 无, matching no name, still leaves one group.
    skipFilter: (item) => !item.part,
    groupBy: (item) => item.part
  })
  expect(groups.map((group) => `${group.category}: ${group.items.map((item) => item.file.name)}`)).toEqual(expected)
})

test("equal matches keep their order", () => {
  // The five texts differ only in the middle character, so 章 matches them all equally well and
  // only the original order can decide.
  const chapters = ["第一章", "第二章", "第三章", "第四章", "第五章"]
  expect(arrangeItems(chapters, "章", {})[0]?.items).toEqual(chapters)
})

test("the current row is centred, keys wrap around and scroll, and a resting pointer doesn't change the active row", async () => {
  // The quotes would break an attribute selector that puts a key in without escaping it.
  const items = Array.from({ length: 200 }, (_, index) => `第 "${index}" 章`)
  const selected = vi.fn()
  const { container } = await mount(() => (
    <div style={{ display: "flex", height: "300px" }}>
      <List search items={items} key={String} current={items[100]} onSelect={selected}>
        {String}
      </List>
    </div>
  ))
  const middle = (element?: Element | null) => {
    const { top = 0, height = 0 } = element?.getBoundingClientRect() ?? {}
    return Math.round(top + height / 2)
  }
  await expect
    .poll(() => middle(findByKey(container, items[100]!)))
    .toBe(middle(container.querySelector("[data-slot=list-scroll]")))
  // The current row is only scrolled to. The active row still starts at the top.
  expect(active()).toBe(items[0])
  await page.getByRole("combobox").click()
  await mouse.move(findByKey(container, items[100]!)!)
  await mouse.moveBy(3, 0)
  expect(active()).toBe(items[100])
  // Two steps down and one up with Control+P lead from 100 over 102 to 101.
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{Control>}p{/Control}")
  // Scrolling may slide other rows under the resting pointer. These frames give that time to
  // happen before Enter shows which row is active.
  await waitForFrames(10)
  await userEvent.keyboard("{Enter}")
  expect(selected.mock.calls).toEqual([[items[101], 101]])

  // Typing makes the first match active, so a single step up has to wrap around to the last row.
  await userEvent.keyboard("19{ArrowUp}")
  expect(active()).toBe(rows().at(-1))
})

test("text that an input method is still composing neither filters nor selects", async () => {
  const selected = vi.fn()
  await mount(() => (
    <List search items={["摘要", "结论"]} key={String} onSelect={selected}>
      {String}
    </List>
  ))
  await page.getByRole("combobox").click()
  await inputMethod.compose("jie")
  await userEvent.keyboard("{Enter}")
  expect(rows()).toEqual(["摘要", "结论"])
  await inputMethod.commit("结")
  expect(rows()).toEqual(["结论"])
  expect(selected).not.toHaveBeenCalled()
  await inputMethod.commit("果")
  await expect.element(page.getByRole("status")).toHaveTextContent("没有找到与“结果”相关的结果")
  await page.getByRole("button", { name: "清除搜索" }).click()
  expect(rows()).toEqual(["摘要", "结论"])
  await expect.element(page.getByRole("combobox")).toHaveFocus()
})

test("only the latest search is shown, and a failed one offers a retry", async () => {
  const searches: PromiseWithResolvers<string[]>[] = []
  // push returns the new length, so the index less one is the promise just added. Each call thus
  // gets its own, which the test settles by hand and in any order.
  const search = () => searches[searches.push(Promise.withResolvers()) - 1]!.promise
  const selected = vi.fn()
  await mount(() => (
    <List search items={search} key={String} onSelect={selected}>
      {String}
    </List>
  ))
  await userEvent.type(page.getByRole("combobox"), "ab")
  // Search 0 ran for the empty field, 1 for "a" and 2 for "ab". The newest settles first, and the
  // two older ones must then change nothing.
  searches[2]?.resolve(["ab 新"])
  searches[1]?.resolve(["ab 旧"])
  searches[0]?.reject(new Error("late"))
  await waitForFrames(2)
  expect(rows()).toEqual(["ab 新"])

  await userEvent.keyboard("c")
  // Search 3 is still pending, and the previous rows stay until it settles.
  expect(rows()).toEqual(["ab 新"])
  searches[3]?.reject(new Error("offline"))
  await page.getByRole("button", { name: "重试" }).click()
  searches[4]?.resolve(["abc"])
  await expect.poll(active).toBe("abc")

  // Enter comes while search 5 is pending, so the choice has to wait for its result instead of
  // taking the old row "abc".
  await userEvent.type(page.getByRole("combobox"), "d{Enter}")
  expect(selected).not.toHaveBeenCalled()
  searches[5]?.resolve(["abcd"])
  await expect.poll(() => selected.mock.calls).toEqual([["abcd", 0]])
})

test("the row that the user has moved to stays active when the items are updated, until the user types", async () => {
  const [items, setItems] = createSignal(["第一问", "第二问", "第三问"])
  const selected = vi.fn()
  await mount(() => (
    <List search items={items()} key={String} onSelect={selected}>
      {String}
    </List>
  ))
  await page.getByRole("combobox").click()
  await userEvent.keyboard("{ArrowDown}")
  setItems((known) => ["第零问", ...known])
  await userEvent.keyboard("{Enter}")
  // The row moved from index 1 to 2 when another was put before it. The active row follows the
  // key, not the position.
  expect(selected.mock.calls).toEqual([["第二问", 2]])

  setItems(["第三问", "第四问"])
  // 第二问 is gone, so the first row takes over.
  expect(active()).toBe("第三问")
  await userEvent.keyboard("{ArrowDown}")
  await userEvent.type(page.getByRole("combobox"), "问")
  expect(active()).toBe("第三问")
})

test("the search field names the active row for screen readers", async () => {
  await mount(() => (
    <List search items={["摘要", "第 1 章", "结论"]} key={String}>
      {String}
    </List>
  ))
  const field = page.getByRole("combobox")
  // Follows the reference as a screen reader would. The key with spaces matters here, because an
  // id must not contain any.
  const spoken = () => document.getElementById(field.element().getAttribute("aria-activedescendant") ?? "")?.textContent
  await field.click()
  expect(spoken()).toBe("摘要")
  await userEvent.keyboard("{ArrowDown}")
  expect(spoken()).toBe("第 1 章")
  await userEvent.type(field, "结")
  expect(spoken()).toBe("结论")
})
