const MOST_KEPT = 500;

/** Caches information about commits, which never changes. If the cache is full, the oldest entry is removed. */
export class CommitCache<Answer> {
  private readonly answers = new Map<string, Answer>();

  async getOrFind(
    projectId: string,
    commits: readonly (string | null)[],
    find: () => Promise<Answer>,
  ): Promise<Answer> {
    const key = [projectId, ...commits].join();
    const cached = this.answers.get(key);
    if (cached !== undefined) return cached;
    const answer = await find();
    const [oldest] = this.answers.keys();
    if (oldest !== undefined && this.answers.size >= MOST_KEPT) this.answers.delete(oldest);
    this.answers.set(key, answer);
    return answer;
  }
}
