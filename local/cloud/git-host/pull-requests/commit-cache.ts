const MOST_KEPT = 500;

/** What git says of commits stays true, so it is asked once for the same ones. The oldest make room. */
export class CommitCache<Answer> {
  private readonly answers = new Map<string, Answer>();

  async getOrFind(
    projectId: string,
    commits: readonly (string | null)[],
    find: () => Promise<Answer>,
  ): Promise<Answer> {
    const key = [projectId, ...commits].join();
    const known = this.answers.get(key);
    if (known !== undefined) return known;
    const answer = await find();
    const [oldest] = this.answers.keys();
    if (oldest !== undefined && this.answers.size >= MOST_KEPT) this.answers.delete(oldest);
    this.answers.set(key, answer);
    return answer;
  }
}
