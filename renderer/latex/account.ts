import { createSignal } from "solid-js"

/** The id of the signed-in account, for work that continues after its tab has closed. The workbench updates it. */
export const [windowAccount, setWindowAccount] = createSignal("")
