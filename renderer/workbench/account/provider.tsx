/*
 * Wires the account's services into the contexts that the prompt and session views read: the
 * balance, the quota control beside the prompt, and the connection check. It needs the shell's
 * context around it.
 */
import type { ParentProps } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { ComposerSlotsProvider, useComposerSlots } from "#renderer/prompt/editor/slots.ts"
import { SessionSlotsProvider } from "#renderer/session/slots.ts"
import { PromptQuotaControl } from "#renderer/workbench/account/usage/control.tsx"
import { AccountUsageProvider } from "#renderer/workbench/account/usage/usage.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

/** Provides the account's balance to the pages, and shows whether its services can be reached. */
export function AccountProvider(props: ParentProps) {
  const platform = usePlatform()
  const shell = useShell()
  // The outer slots are spread into the new value, so only quotaControl is replaced and the rest
  // stay available.
  const slots = useComposerSlots()
  return (
    <AccountUsageProvider read={platform.coins?.usage} owner={() => shell.state.account}>
      <ComposerSlotsProvider value={{ ...slots, quotaControl: PromptQuotaControl }}>
        <SessionSlotsProvider checkConnection={platform.quorvel?.connection.check}>
          {props.children}
        </SessionSlotsProvider>
      </ComposerSlotsProvider>
    </AccountUsageProvider>
  )
}
