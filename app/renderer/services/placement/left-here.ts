/** What the user has left on this computer, for whatever else of the window shows it. */
function createNews<Key extends string>(name: string, key: Key) {
  return {
    announce: (id: string) =>
      window.dispatchEvent(new CustomEvent(name, { detail: { [key]: id } })),
    follow(listener: (id: string) => void): () => void {
      const hear = (event: Event) =>
        listener((event as CustomEvent<Record<Key, string>>).detail[key]);
      window.addEventListener(name, hear);
      return () => window.removeEventListener(name, hear);
    },
  };
}

/** A shared project. */
export const { announce: announceProjectLeft, follow: onProjectLeft } = createNews(
  'vostrel:project-left',
  'projectId',
);

/** A chat that was archived or removed. */
export const { announce: announceChatLeft, follow: onChatLeft } = createNews(
  'vostrel:chat-left',
  'conversationId',
);
