/** The id of the element around the terminals. It exists once they are wanted, before their view has been loaded. */
export const TERMINAL_PANE_ID = "terminal-panel"
