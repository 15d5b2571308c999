/*
 * Commits given subjects to a temporary repository, and checks whether a standard message then
 * gets a type.
 */
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder, makeRepository, setGitIdentity } from '../project-fixture';
import { adaptToCommitMessageStyle } from './commit-message-style';

// The fixture's own commit “readme.md” counts too. The second case therefore has 2 typed subjects
// out of 4, exactly the half that is enough. In the first, “Note:” is no type because of its
// capital letter.
it.each([
  [['Add a shop', 'Note: it is open'], 'Save it'],
  [['feat: add a shop', 'fix(shop)!: open it', 'Merge of hand'], 'chore: save it'],
])(
  'a standard commit message starts with a type if most earlier ones do: %j',
  async (subjects, expected) => {
    const root = await createTemporaryFolder(onTestFinished);
    await makeRepository(root);
    await setGitIdentity(root);
    for (const subject of subjects) {
      await runGit(['commit', '-q', '--allow-empty', '-m', subject], root);
    }
    expect(await adaptToCommitMessageStyle(root, 'Save it')).toBe(expected);
  },
);
