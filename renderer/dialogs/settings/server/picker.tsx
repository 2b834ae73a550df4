export const SettingsServerPicker = () => null
