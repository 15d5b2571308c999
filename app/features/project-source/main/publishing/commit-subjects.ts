/** The maximum number of commits or files that a notice names. */
export const MAX_NAMED_COMMITS = 3;

export function formatCommitSubjects(
  commits: readonly { subject: string }[],
  maximum = MAX_NAMED_COMMITS,
): string {
  const quotedSubjects = commits.slice(0, maximum).map(({ subject }) => `“${subject}”`);
  return `${quotedSubjects.join(', ')}${commits.length > maximum ? ' and more' : ''}`;
}
