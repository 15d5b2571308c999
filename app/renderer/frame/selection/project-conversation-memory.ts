const MOST_PROJECTS = 50;

/** Which chat was last open in each project, the newest last; null for a new one. */
export class ProjectConversationMemory {
  private readonly byProject = new Map<string, string | null>();

  remember(projectId: string | null | undefined, conversationId: string | null): void {
    if (!projectId) return;
    this.byProject.delete(projectId);
    this.byProject.set(projectId, conversationId);
    for (const oldest of this.byProject.keys()) {
      if (this.byProject.size <= MOST_PROJECTS) return;
      this.byProject.delete(oldest);
    }
  }

  recall(projectId: string): string | null {
    return this.byProject.get(projectId) ?? null;
  }

  forget(conversationId: string): void {
    for (const [projectId, known] of this.byProject) {
      if (known === conversationId) this.byProject.set(projectId, null);
    }
  }
}
