import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { ask } from "#test/app/shell/bridge.ts"
import type { Desk } from "#test/desk.ts"

/** Switches the design and reloads the page. */
export async function switchDesign({ page }: Desk, design: "classic" | "workbench") {
  await page.locator("main").waitFor()
  const next = JSON.stringify({ general: { newLayoutDesigns: design === "workbench" } })
  await ask(page, "storeChange", GLOBAL_STORAGE, "settings", { base: "{}", next })
  await page.reload()
  await page.locator(`[data-slot="titlebar-${design === "classic" ? "classic" : "v2"}"]`).waitFor()
}
