/** Remembers chats that were just pinned, until the loaded list of pinned chats contains them. */
export function createNewlyPinnedChatTracker() {
  const projects = new Map<string, string | null>();

  return {
    add: (id: string, project: string | null) => projects.set(id, project),
    forget(ids: readonly string[]): void {
      for (const id of ids) projects.delete(id);
    },
    of: (project: string | null): string[] =>
      [...projects.keys()].filter((id) => projects.get(id) === project),
    has: (id: string, project: string | null) => projects.get(id) === project,
  };
}

export type RecentPins = ReturnType<typeof createNewlyPinnedChatTracker>;
