/*
 * Lets the user choose the shell for a server and stores it in that server's configuration after a
 * confirmation. The controller lists the server's shells, merges them with the configured value
 * into options, and holds a choice as unconfirmed until the dialog is answered. The select shows
 * the configuration rather than the pending choice, so cancelling needs no rollback.
 */
import { createMemo, createResource, createSignal } from "solid-js"
import type { ShellItem } from "#common/records/shell.ts"
import { SettingsServerPicker } from "#renderer/dialogs/settings/server/picker.tsx"
import { SelectRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { ConfirmationDialog } from "#renderer/kit/dialog/controlled.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { formatServerError } from "#renderer/sync/server/error.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

export function ShellSetting() {
  const { t } = useLanguage()
  const shell = createShellSettingsController()

  function label({ value, terminalOnly }: ShellOption) {
    if (!value) return t("settings.general.row.shell.autoDefault")
    return terminalOnly ? t("settings.general.row.shell.terminalOnly", { name: value }) : value
  }

  return (
    <>
      <SelectRow
        data-action="settings-shell"
        title={t("settings.general.row.shell.title")}
        description={t("settings.general.row.shell.description")}
        before={<SettingsServerPicker />}
        options={shell.options()}
        current={shell.options().find(({ value }) => value === shell.current())}
        value={({ id }) => id}
        label={label}
        onSelect={({ value }) => shell.select(value)}
      />
      <ConfirmationDialog
        open={shell.asking()}
        title={t("settings.general.row.shell.confirm.title")}
        description={t("settings.server.restarts")}
        confirmLabel={t("settings.general.row.shell.confirm.action")}
        cancelLabel={t("common.cancel")}
        onConfirm={shell.confirm}
        onCancel={shell.cancel}
      />
    </>
  )
}

function createShellSettingsController() {
  const sdk = useServerSDK()
  const sync = useServerSync()
  const { t } = useLanguage()
  // The SDK accessor is the source, so choosing another server fetches the list again. A failure
  // is caught here, because Solid would otherwise rethrow it wherever `shells()` is read.
  const [shells] = createResource(sdk, (server) => listShells(server).catch(logFailure("list the shells")))
  const current = () => sync().data.config.shell ?? ""
  const options = createMemo(() => createShellOptions({ shells: shells() ?? [], current: current() }))
  /** A choice that the user has to confirm, because storing it ends running turns and terminals. */
  const [unconfirmedShell, setUnconfirmedShell] = createSignal<string>()

  async function confirm() {
    // Read before clearing, since clearing closes the dialog and drops the choice. The test below
    // is against undefined because the empty string is a real choice, the automatic one.
    const shell = unconfirmedShell()
    setUnconfirmedShell()
    if (shell === undefined) return
    try {
      await sync().updateConfig({ shell })
    } catch (error) {
      console.warn("Could not store the shell", error)
      showToast({ variant: "error", title: t("settings.saveFailed"), description: formatServerError(error, t) })
    }
  }

  return {
    options,
    current,
    select: (shell: string) => void setUnconfirmedShell(shell),
    asking: () => unconfirmedShell() !== undefined,
    confirm,
    cancel: () => void setUnconfirmedShell()
  }
}

/**
 * Servers with another protocol than v1 get an empty list, which leaves the automatic entry and
 * the configured shell, if there is one.
 */
const listShells = async (sdk: ServerSDK) => ((await sdk.protocol) === "v1" ? (await sdk.client.pty.shells()).data : [])

interface ShellOption {
  id: string
  /** The value for the configuration. An empty one leaves the choice to the server. */
  value: string
  /** The agent can't run its commands in this shell. */
  terminalOnly: boolean
}

/** Stores a shell by its name, or by its path if several have that name. The configured one is always listed. */
export function createShellOptions({ shells, current }: { shells: readonly ShellItem[]; current: string }) {
  // With bash at /bin/bash and /usr/bin/bash and zsh at /bin/zsh, the groups have 2 and 1 members,
  // so the values are the two bash paths and "zsh". If /bin/zsh is configured, that shell keeps
  // its path as the value, so that the current choice matches it.
  const byName = Map.groupBy(shells, ({ name }) => name)
  const options: ShellOption[] = [
    { id: "auto", value: "", terminalOnly: false },
    ...shells.map(({ path, name, acceptable }) => ({
      id: path,
      value: path === current || byName.get(name)?.length !== 1 ? path : name,
      terminalOnly: !acceptable
    }))
  ]
  // An empty `current` matches the automatic entry. A configured name that is ambiguous, such as
  // "bash" above, matches nothing and is appended with the id "configured:bash".
  const isListed = options.some(({ value }) => value === current)
  return isListed ? options : [...options, { id: `configured:${current}`, value: current, terminalOnly: false }]
}
