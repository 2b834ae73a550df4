// Moves the focus after a wait, for example when a file has loaded, only if the user has done nothing else meanwhile.

let inputCount = 0
const countInput = () => void inputCount++
addEventListener("pointerdown", countInput, true)
addEventListener("keydown", ({ repeat }) => repeat || countInput(), true)

/** Call before the wait. The returned function tells whether the user has neither clicked nor typed since. */
export function claimFocus() {
  const before = inputCount
  return () => inputCount === before
}
