const MAX_PROJECTS = 50;

/** Stores which chat was last open in each project, or null for a new chat. The most recent project comes last. */
export class ProjectConversationMemory {
  private readonly byProject = new Map<string, string | null>();

  remember(projectId: string | null | undefined, conversationId: string | null): void {
    if (!projectId) return;
    this.byProject.delete(projectId);
    this.byProject.set(projectId, conversationId);
    for (const oldest of this.byProject.keys()) {
      if (this.byProject.size <= MAX_PROJECTS) return;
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
