/** Remembers chats that the user has just pinned, until the loaded list of pinned chats contains them. */
export function createRecentPins() {
  const projects = new Map<string, string | null>();
  const of = (project: string | null) =>
    [...projects].flatMap(([id, pinned]) => (pinned === project ? [id] : []));

  return {
    add: (id: string, project: string | null) => projects.set(id, project),
    /** Removes chats that the list now contains, or that the user has unpinned. */
    forget(ids: readonly string[]): void {
      for (const id of ids) projects.delete(id);
    },
    of,
    has: (id: string, project: string | null) => projects.get(id) === project,
  };
}

export type RecentPins = ReturnType<typeof createRecentPins>;
