import type { Like } from "#desktop/host/electron-like.ts"

/** Node can't access the system's key store. This behaves like Electron on a desktop without one. */
export const safeStorage = {
  isEncryptionAvailable: () => false,
  isAsyncEncryptionAvailable: async () => false,
  getSelectedStorageBackend: () => "basic_text",
  encryptString: unavailable,
  decryptString: unavailable,
  encryptStringAsync: async () => unavailable(),
  decryptStringAsync: async () => unavailable()
} satisfies Like<Electron.SafeStorage>

function unavailable(): never {
  throw new Error("Encryption is not available.")
}
