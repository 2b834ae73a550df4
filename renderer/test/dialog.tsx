import type { JSX } from "solid-js"
import { expect } from "vitest"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import type { Platform } from "#renderer/platform/platform.ts"
import { useModels } from "#renderer/state/model/models.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import type { TestServer } from "#renderer/test/server.ts"
import { pageOn } from "#renderer/test/state.tsx"
import "#renderer/style.css"

/** Opens a dialog over a page that is connected to the real server, after the server's providers have loaded. */
export async function openDialog(server: TestServer, dialog: () => JSX.Element, abilities: Partial<Platform> = {}) {
  const Page = pageOn(server)
  const { value } = await mountValue(() => ({ dialogs: useDialog(), sync: useServerSync(), models: useModels() }), {
    platform: createTestPlatform(abilities),
    wrapper: (props) => (
      <Page>
        <DialogProvider>{props.children}</DialogProvider>
      </Page>
    )
  })
  await expect.poll(() => value.sync().ready, { timeout: 20_000 }).toBe(true)
  const show = () => value.dialogs.show(dialog)
  await show()
  return { ...value, show }
}
