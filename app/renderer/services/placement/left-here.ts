/** What the user has left on this computer, by its id, for whatever else of the window shows it. */
function createNews(name: string) {
  return {
    announce: (id: string) => window.dispatchEvent(new CustomEvent(name, { detail: id })),
    follow(listener: (id: string) => void): () => void {
      const hear = (event: Event) => listener((event as CustomEvent<string>).detail);
      window.addEventListener(name, hear);
      return () => window.removeEventListener(name, hear);
    },
  };
}

/** A shared project. */
export const { announce: announceProjectLeft, follow: onProjectLeft } =
  createNews('vostrel:project-left');

/** A chat that was archived or removed. */
export const { announce: announceChatLeft, follow: onChatLeft } = createNews('vostrel:chat-left');
