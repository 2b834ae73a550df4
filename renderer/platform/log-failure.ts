/** An error handler for `catch`, which logs the failure and returns null. */
export const logFailure = (attempt: string) => (error: unknown) => {
  console.warn(`Could not ${attempt}`, error)
  return null
}
