/*
 * Checks the file tabs on three levels: how a path or link becomes a tab, how the pure state
 * functions change the list, and how FileTabsOwner combines them with file checks that take time.
 * The list tests start from one shared state with three files and compare short texts such as
 * "a.ts b.ts*", which show order, visibility and selection at once. The last test uses a fake
 * statFile whose errors decide which tabs survive.
 */
import { describe, expect, it, vi } from 'vitest';
import {
  createAttachmentTab,
  createMarkdownTab,
  createProjectFileTab,
  createTabForFileLink,
  createWireframeTab,
  type FileTab,
} from './file-tab';
import {
  activeFileTab,
  closeFileTab,
  type FilePlace,
  type FileTabs,
  getVisibleFileTabs,
  noFileTabs,
  openFileTab,
  selectFileTab,
  switchFileTabsToChat,
} from './file-tabs';
import { FileTabsOwner } from './file-tabs-owner';

/**
 * The project ID is the same by default, so two places with different scope keys are two folders
 * of one project. Pass a second argument to get another project.
 */
const place = (scopeKey: string, projectId = 'p1'): FilePlace => ({
  scopeKey,
  projectId,
  projectPath: scopeKey,
  remoteConversationId: null,
});
const file = (scope: string, path: string) => createProjectFileTab(scope, path);
/** Returns the paths of the visible tabs, such as "a.ts b.ts*". The active one has a star. */
const describeTabs = (state: FileTabs) =>
  getVisibleFileTabs(state)
    .map((tab) => tab.path + (tab === activeFileTab(state) ? '*' : ''))
    .join(' ');
const open = (state: FileTabs, ...tabs: FileTab[]) => tabs.reduce(openFileTab, state);

describe('creating a file tab', () => {
  // "logo.SVG" shows that the case of the extension doesn't matter. "bill" has no extension, so
  // its kind comes from the MIME type. The number in "notes:7.md" isn't at the end and stays in
  // the path.
  it.each<[string, object | undefined, object]>([
    ['docs/guide.md', undefined, { kind: 'markdown', path: 'docs/guide.md' }],
    ['notes:7.md', {}, { kind: 'markdown', path: 'notes:7.md' }],
    ['src/app.ts', undefined, { kind: 'file' }],
    ['Makefile', undefined, { kind: 'preview', previewKind: 'code' }],
    ['data.bin', {}, { kind: 'preview', previewKind: 'unknown' }],
    ['logo.SVG', undefined, { kind: 'preview', previewKind: 'image' }],
    ['bill', { mimeType: 'application/pdf' }, { kind: 'preview', previewKind: 'pdf' }],
  ])('turns the path %s with the facts %j into the tab %j', (path, facts, tab) =>
    expect(createProjectFileTab('/p', path, facts)).toMatchObject(tab),
  );

  // A position at the end of a link becomes a fragment: ":12:4" turns into "L12C4". When a
  // fragment is given separately, it is used, and "guide:12" stays whole.
  it.each([
    ['guide.md:12:4', undefined, 'guide.md', 'L12C4'],
    ['guide.md#setup', undefined, 'guide.md', 'setup'],
    ['guide:12', 'top', 'guide:12', 'top'],
  ])(
    'converts the link %s with the URL fragment %s to the path %s and the fragment %s',
    (link, given, path, hash) =>
      expect(createMarkdownTab('/p', link, given)).toMatchObject({ path, hash }),
  );

  // A line number is a target only where the content is code. An image has no lines, and "top"
  // names no line.
  it.each([
    ['src/app.ts', 'L42', { line: 42 }],
    ['Dockerfile', 'L3', { line: 3 }],
    ['logo.png', 'L3', undefined],
    ['Dockerfile', 'top', undefined],
  ])(
    'selects the following position for a link to %s with the URL fragment %s: %j',
    (path, hash, target) =>
      expect(Object(createTabForFileLink('/p', path, hash)).target).toEqual(target),
  );

  it('for a wireframe ignores a line number at the end of the path', () => {
    const wireframe = createWireframeTab('/p', { path: 'home.wireframe.html:3', revision: '2' });
    // The revision arrives as the string "2" and is stored as a number.
    expect(wireframe).toMatchObject({ path: 'home.wireframe.html', revision: 2 });
  });
});

describe('the list of open files', () => {
  // The file c.ts was opened last, so it is active. The state functions return new states and
  // leave this one unchanged, which lets the tests share it.
  const three = open(
    switchFileTabsToChat(noFileTabs, 'c1', place('/p')),
    file('/p', 'a.ts'),
    file('/p', 'b.ts'),
    file('/p', 'c.ts'),
  );

  it('keeps the position of a file that is opened again, and reloads its content', () => {
    const again = openFileTab(three, file('/p', 'a.ts'));
    expect(describeTabs(again)).toBe('a.ts* b.ts c.ts');
    // The token of a new tab is 0, and opening the same file again adds 1, which makes the viewer
    // read it again.
    expect(activeFileTab(again)?.refreshToken).toBe(1);
  });

  it('selects a neighbor when the active file is closed', () => {
    // Tabs with the same scope and path get the same ID, so a newly created tab gives the ID of
    // the open one.
    const id = (path: string) => file('/p', path).id;
    // Closing b.ts selects its right neighbor c.ts. When c.ts is closed, nothing is to its right,
    // so a.ts is next. Closing a.ts while c.ts is active leaves the selection alone.
    const middle = closeFileTab(selectFileTab(three, id('b.ts')), id('b.ts'));
    expect(describeTabs(middle)).toBe('a.ts c.ts*');
    expect(describeTabs(closeFileTab(middle, id('c.ts')))).toBe('a.ts*');
    expect(describeTabs(closeFileTab(three, id('a.ts')))).toBe('b.ts c.ts*');
  });

  it('contains the same files again when the user returns to a chat', () => {
    const attachment = createAttachmentTab('c1', { attachment_id: 'x', filename: 'plan.pdf' });
    const first = openFileTab(three, attachment);
    const second = openFileTab(switchFileTabsToChat(first, 'c2', place('/q')), file('/q', 'a.ts'));
    expect(describeTabs(second)).toBe('a.ts*');
    expect(describeTabs(switchFileTabsToChat(second, 'c3', null))).toBe('');
    // The chat c3 works in the same folder as c1 and sees the same project files, but not
    // plan.pdf, which belongs to the conversation c1.
    expect(describeTabs(switchFileTabsToChat(second, 'c3', place('/p')))).toBe('a.ts b.ts c.ts*');
    expect(describeTabs(switchFileTabsToChat(second, 'c1', place('/p')))).toBe(
      'a.ts b.ts c.ts plan.pdf*',
    );
  });

  it('stays the same when the chat moves to another folder', () => {
    // The three tabs are copied to the new folder, and the originals stay, so the chat c2 still
    // finds them in /p.
    const moved = switchFileTabsToChat(three, 'c1', place('/worktree'));
    expect(describeTabs(moved)).toBe('a.ts b.ts c.ts*');
    expect(describeTabs(switchFileTabsToChat(moved, 'c2', place('/p')))).toBe('a.ts b.ts c.ts*');
  });

  it('is emptied when the user opens another project', () => {
    // The project changes from p1 to p2, which removes the tabs for good. Returning to p1 doesn't
    // bring them back.
    const other = switchFileTabsToChat(three, 'c2', place('/other', 'p2'));
    expect(describeTabs(switchFileTabsToChat(other, 'c1', place('/p')))).toBe('');
  });
});

it('the tabs of deleted files are closed, but the tabs of files that temporarily can’t be read stay open', async () => {
  const failures: Record<string, object> = {
    '/p/gone.ts': { code: 'ENOENT' },
    '/p/late.ts': { code: 'ETIMEDOUT', retryable: true },
  };
  const onOpened = vi.fn();
  const statFile = async (path: string) => {
    if (failures[path]) throw Object.assign(new Error('No'), failures[path]);
    return { size: 1, modifiedAt: 1 };
  };
  const owner = new FileTabsOwner({ statFile }, onOpened);
  // No place has been entered yet, so nothing opens, and this call isn't among the three counted
  // below.
  expect(owner.openFile('a.ts')).toBe(false);
  owner.enter('c1', place('/p'));
  for (const path of ['gone.ts', 'late.ts', 'here.ts']) owner.openFile(path);
  expect(onOpened).toHaveBeenCalledTimes(3);
  // Entering again starts the check of the three open files. The file new.ts opens while it is
  // still running and must survive its result.
  owner.enter('c2', place('/p'));
  owner.openFile('new.ts');
  await vi.waitFor(() => expect(describeTabs(owner.getState())).toBe('late.ts here.ts new.ts*'));
  // The chat on screen is now c2, so an attachment of c1 is refused.
  expect(owner.openAttachment('c1', { attachment_id: 'x', filename: 'x' } as never)).toBe(false);
});
