import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { DirectoryPickerInput } from "#renderer/dialogs/directory/dialog/directory-controller.ts"
import { useDirectoryPicker } from "#renderer/dialogs/directory/picker.tsx"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { ServerProvider, useServer } from "#renderer/sync/server/list/server-connections.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const http = { url: "http://127.0.0.1:4096" }
const own: ServerConnection = { type: "sidecar", variant: "base", http }

/**
 * Answers and then closes, so the hook's close handler runs after a choice has been made. Its null
 * must not reach the caller as a second answer.
 */
function Picker(props: DirectoryPickerInput) {
  const dialog = useDialog()
  function choose() {
    props.onSelect("/论文")
    dialog.close()
  }
  return <button onClick={choose}>选择</button>
}

/**
 * Shared by the tests and not reset between them, which is why the start directory is checked on
 * the last call only.
 */
const openDirectoryPickerDialog = vi.fn(async () => "/native")

async function open(input: Omit<DirectoryPickerInput, "onSelect">, projects: string[] = []) {
  const { value } = await mountValue(() => ({ pick: useDirectoryPicker(async () => Picker), servers: useServer() }), {
    platform: createTestPlatform({ openDirectoryPickerDialog }),
    wrapper: (props) => (
      <ServerProvider defaultServer="local" servers={[own]}>
        <DialogProvider>{props.children}</DialogProvider>
      </ServerProvider>
    )
  })
  projects.forEach(value.servers.projects.open)
  const onSelect = vi.fn()
  await value.pick({ ...input, onSelect })
  return onSelect.mock.calls
}

test("the application's own server gets the system's dialog", async () => {
  expect(await open({ server: own })).toEqual([["/native"]])
})

// In the first case the folder under "workspaces" is passed over as a managed one, and the parent
// of the other project is used. Without a project there is no default path.
test.each([
  [["/home/林/论文/热岛", "/data/workspaces/0a0a0a0a-0a0a-0a0a-0a0a-0a0a0a0a0a0a"], "/home/林/论文"],
  [["D:\\论文\\热岛"], "D:\\论文"],
  [[], undefined]
])("after %j, the dialog begins beside the last project of the user", async (projects, defaultPath) => {
  await open({ server: own }, projects)
  expect(openDirectoryPickerDialog).toHaveBeenLastCalledWith({ defaultPath })
})

test("another server gets our dialog, whose choice is reported once", async () => {
  const heard = await open({ server: { type: "http", http } })
  await expect.element(page.getByText("选择")).toBeInTheDocument()
  // Solid listens for clicks at the document, so the event must bubble. It is dispatched
  // synchronously, which means the choice is already recorded at the next line.
  page
    .getByText("选择")
    .element()
    .dispatchEvent(new MouseEvent("click", { bubbles: true }))
  expect(heard).toEqual([["/论文"]])
})

// The mode decides here, not the server: even the application's own one gets our dialog for files.
// Escape closes it unanswered, which gives the null.
test("a file is picked in our dialog, and cancelling is reported as null", async () => {
  const heard = await open({ server: own, mode: "file", start: "/p" })
  await userEvent.keyboard("{Escape}")
  expect(heard).toEqual([[null]])
})
