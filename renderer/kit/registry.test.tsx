/*
 * Checks that a registry holds just the current view's entry after each of two successive
 * transitions.
 */
import { createMemo, createSignal, Show, startTransition, Suspense } from "solid-js"
import { render } from "solid-js/web"
import { expect, onTestFinished, test } from "vitest"
import { createRegistry } from "#renderer/kit/registry.ts"

test("a view that is replaced in a transition removes its entry", async () => {
  const [names, add] = createRegistry<string>()
  const [shown, show] = createSignal("甲")
  function Page() {
    const joined = createMemo(() => names().join())
    // Solid runs updates as real transitions only after a `Suspense` was created, so the empty one
    // is needed.
    return (
      <>
        <Suspense>{null}</Suspense>
        <Show when={shown()} keyed>
          {(name) => void add(name)}
        </Show>
        {joined()}
      </>
    )
  }
  onTestFinished(render(Page, document.body))

  // Iterates over the characters, so each is one view name.
  for (const name of "乙丙") {
    await startTransition(() => show(name))
    expect([names(), document.body.textContent.trim()]).toEqual([[name], name])
  }
})
