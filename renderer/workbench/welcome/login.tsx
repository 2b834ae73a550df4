/*
 * Connects the welcome screen to the shell: sign-in state goes down as props, and a click on the
 * button comes back as `startLogin`. The button stays disabled until `native` exists and the state
 * is ready.
 */
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { WelcomeScreen } from "#renderer/workbench/welcome/screen.tsx"
import "./login.css"

/** Fills the window while nobody is signed in. */
export default function ShellLogin() {
  const { state, native, startLogin } = useShell()
  return (
    <div data-component="shell-login">
      <div data-slot="drag-strip" />
      <div data-slot="page">
        <WelcomeScreen
          ready={Boolean(native) && state.ready}
          busy={state.busy}
          error={state.error}
          lost={state.signInLost}
          onStart={startLogin}
        />
      </div>
    </div>
  )
}
