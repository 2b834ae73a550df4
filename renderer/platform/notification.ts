export function showSystemNotification(title: string, description: string | undefined, onClick: () => unknown) {
  try {
    // Silent, because the application plays the sound that the user has chosen.
    const notification = new Notification(title, { body: description ?? "", silent: true, ...pageIcon() })
    notification.addEventListener("click", async () => {
      await onClick()
      notification.close()
    })
  } catch (error) {
    console.warn("Could not show a notification", error)
  }
}

function pageIcon() {
  const link = document.querySelector<HTMLLinkElement>('link[rel~="icon"]')
  return link && { icon: link.href }
}
