/*
 * Runs the stash checks against real repositories in a temporary folder. The setup builds a
 * project, a chat worktree and two further repositories, and the tables then classify commands as
 * run from the chat. The last test changes branches and stashes in these shared repositories, so
 * it comes after the tables.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { modifiesSharedStash, preserveAutostashAndExplainToAgent } from './shared-stash';

let home: string;
let chat: string;
/**
 * The default folder is evaluated at each call, so it works once `beforeAll` has set `chat`. The
 * setup passes `project` instead, because the worktree doesn't exist yet.
 */
const sh = (command: string, cwd = chat) =>
  execFileSync('bash', ['-c', command], { cwd, encoding: 'utf8' }).trim();

beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'shared-stash-'));
  const project = join(home, 'shop');
  chat = join(home, 'shop-vostrel-worktrees', 'chat');
  await mkdir(project);
  // `part` inside the chat is a worktree of a separate clone, so it shares its stash list with
  // that clone. `other` has no further worktrees, so stashing there affects no one else.
  const setUp = [
    'git init -q -b main',
    'git config user.name Ada',
    'git config user.email ada@example.com',
    'git config alias.put "stash push -u"',
    'git config alias.look "stash list"',
    "git config alias.begin '!f() { git stash && git pull; }; f'",
    'echo old > page && git add . && git commit -qm Begin',
    'echo mine > page && git stash push -qm mine',
    `git worktree add -q -b chat ${chat}`,
    'git clone -q . ../part',
    `git -C ../part worktree add -q --detach ${chat}/part`,
    'git init -q ../other',
  ];
  sh(setUp.join('\n'), project);
});
afterAll(() => removeFolderWithRetries(home));

// `git put` and `git begin` are found only by resolving the aliases from the setup. The
// here-document for `bash` is kept, because the shell runs its text.
it.each([
  'git stash',
  'npm test; git stash pop',
  'cd src && git stash -u && npm test',
  'cd ../../other; cd ../shop-vostrel-worktrees/chat && git stash',
  'cd ../../shop && git stash drop stash@{0}',
  '(cd ../../other && git status); git stash',
  'git -C ../../shop stash clear',
  'cd part && git stash',
  'git -c core.pager=cat --no-pager stash push -- page',
  'GIT_PAGER=cat git stash save later',
  'sudo -u ada git stash',
  'bash -lc "git stash && npm test"',
  'if git stash; then npm test; fi',
  'kept=$(git stash push)',
  'git \\\n  stash',
  'git put',
  'git begin',
  'bash <<END\ngit stash\nEND',
])('detects that “%s” changes a shared list of stashes', async (command) => {
  expect(await modifiesSharedStash(command, chat)).toBe(true);
});

// `git stash create` makes a commit without adding it to the list. In `echo git stash`, git is
// only an argument, and the text passed to `cat` is removed before the search.
it.each([
  'git add keep-in-stash.ts',
  'git stash list && git stash show -p',
  'git stash apply stash@{0}',
  'kept=$(git stash create)',
  'git commit -m "Explain git stash" -- stash',
  'git log --grep stash; git checkout stash',
  'echo git stash',
  'grep -rn "git stash" .',
  "cat > notes.md <<'END'\ngit stash\nEND",
  'git look',
  'cd ../../other && git stash',
  'git -C ../../other stash pop',
])('allows “%s”, which does not change a shared list of stashes', async (command) => {
  expect(await modifiesSharedStash(command, chat)).toBe(false);
});

it('after a failed rebase in a chat, the changes that git stashed for the rebase are moved out of the user’s stash list', async () => {
  const project = join(home, 'shop');
  sh('git switch -qc other && echo newer > page && git commit -qam Newer', project);
  sh('git switch -qc own main', project);
  const list = () => sh('git stash list --format=%s', project);
  // Git can't reapply the edit `own` on top of `newer`, so it leaves the autostash in the list.
  // The reset then clears the conflict.
  sh('echo own > page; git rebase -q --autostash other 2>&1; git reset -q --hard', project);
  sh('echo work > page; git rebase -q --autostash other 2>&1; git reset -q --hard');
  expect(list()).toBe('On chat: autostash\nOn own: autostash\nOn main: mine');
  // The ref is taken from the message itself, so this also checks that the agent is told where its
  // changes are.
  const [, ref] = /in (\S+):/.exec(await preserveAutostashAndExplainToAgent(chat)) ?? [];
  expect(list()).toBe('On own: autostash\nOn main: mine');
  // This must run in the chat, because refs under `refs/worktree/` are visible only in their own
  // worktree.
  expect(sh(`git show ${ref}:page`)).toBe('work');
  // The user's autostash is still listed, but it belongs to the branch `own`, so nothing is moved.
  expect(await preserveAutostashAndExplainToAgent(chat)).toBe('');
});
