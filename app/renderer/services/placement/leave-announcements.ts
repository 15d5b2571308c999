/** Creates two functions for an event within this window: one sends it, and the other listens for it. */
function createAnnouncement<Key extends string>(name: string, key: Key) {
  return {
    announce: (id: string) =>
      window.dispatchEvent(new CustomEvent(name, { detail: { [key]: id } })),
    follow(listener: (id: string) => void): () => void {
      const handleEvent = (event: Event) =>
        listener((event as CustomEvent<Record<Key, string>>).detail[key]);
      window.addEventListener(name, handleEvent);
      return () => window.removeEventListener(name, handleEvent);
    },
  };
}

/** `announceProjectLeft` tells the rest of the window that the user has left a shared project. */
export const { announce: announceProjectLeft, follow: onProjectLeft } = createAnnouncement(
  'vostrel:project-left',
  'projectId',
);

/** `announceChatLeft` tells the rest of the window that the user has archived or deleted a chat. */
export const { announce: announceChatLeft, follow: onChatLeft } = createAnnouncement(
  'vostrel:chat-left',
  'conversationId',
);
