import type { Like } from "#desktop/host/electron-like.ts"

/** Node can't access the system's key store. This behaves like Electron on a desktop without one. */
export const safeStorage = {
  isEncryptionAvailable: () => false,
  isAsyncEncryptionAvailable: async () => false,
  getSelectedStorageBackend: () => "basic_text",
  encryptString: throwUnavailable,
  decryptString: throwUnavailable,
  encryptStringAsync: async () => throwUnavailable(),
  decryptStringAsync: async () => throwUnavailable()
} satisfies Like<Electron.SafeStorage>

function throwUnavailable(): never {
  throw new Error("Encryption is not available.")
}
