import { safeStorage } from "electron"
import type { KeyStore } from "#desktop/shell/storage/store/sealed.ts"

export const systemKeyStore: KeyStore = {
  // Without a keyring, Chromium on Linux encrypts with a publicly known password.
  isAvailable: async () =>
    (await safeStorage.isAsyncEncryptionAvailable()) &&
    (process.platform !== "linux" || safeStorage.getSelectedStorageBackend() !== "basic_text"),
  encrypt: (plain) => safeStorage.encryptStringAsync(plain),
  decrypt: async (sealed) => (await safeStorage.decryptStringAsync(sealed)).result
}
