/** Chats that were pinned but not yet seen among the pinned ones, with the project they belong to. */
export function createSavedPins() {
  const projects = new Map<string, string | null>();
  const of = (project: string | null) =>
    [...projects].flatMap(([id, pinned]) => (pinned === project ? [id] : []));

  return {
    add: (id: string, project: string | null) => projects.set(id, project),
    /** They are seen now, or no longer pinned. */
    forget(ids: readonly string[]): void {
      for (const id of ids) projects.delete(id);
    },
    of,
    has: (id: string, project: string | null) => projects.get(id) === project,
  };
}

export type SavedPins = ReturnType<typeof createSavedPins>;
