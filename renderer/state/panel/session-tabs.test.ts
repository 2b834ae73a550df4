/*
 * Checks which tabs the side panel lists, shows and lets the user close for a given stored state.
 * Each row is fed through constant accessors into `createSessionTabs`, and the three derived
 * values are compared at once.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { createPathHelpers } from "#renderer/state/file/path.ts"
import { createSessionTabs } from "#renderer/state/panel/session-tabs.ts"
import { SESSION_OPEN_FILE_TAB as browser } from "#renderer/state/panel/tab-list.ts"

const { pathFromTab, tab: normalizeTab } = createPathHelpers(() => "/p")
const file = "file://a.md"

// A row without `closable` expects undefined, which means that the shown tab can't be closed.
test.each([
  { all: ["context", file, "file:///p/a.md"], listed: [file], shown: file, closable: file },
  { all: [], enabled: true, listed: [], shown: "review" },
  { all: [], listed: [], shown: "empty" },
  { all: ["context"], active: "review", listed: [], shown: "context", closable: "context" },
  { all: [file], active: "review", enabled: true, listed: [file], shown: "review" },
  { all: [browser], active: browser, listed: [], shown: "empty" },
  { all: [browser], active: browser, enabled: true, listed: [browser], shown: browser, closable: browser },
  { all: [], active: "file:///p/a.md", listed: [], shown: file }
])(
  "the panel with the tabs $all and the active tab $active shows $shown",
  ({ all, active, enabled = false, listed, shown, closable }) => {
    const tabs = () => ({ all: () => all, active: () => active })
    // One switch stands for all three optional features, so no row covers a mix of them.
    const on = () => enabled
    const panel = createRoot((dispose) => {
      onTestFinished(dispose)
      return createSessionTabs({ tabs, pathFromTab, normalizeTab, review: on, hasReview: on, fileBrowser: on })
    })
    expect([panel.panelTabs(), panel.activeTab(), panel.closableTab()]).toEqual([listed, shown, closable])
  }
)
