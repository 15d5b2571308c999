import { type ReactNode, useEffect, useRef, useState } from 'react';
import {
  describeUserFilesInCommit,
  MAX_NAMES_IN_QUESTION,
  type UncommittedFilesToConfirm,
  type UserFilesDecision,
  type UserFilesToConfirm,
} from '../../../features/project-source/contract/git-actions';
import type { FolderQuestion } from '../../../features/project-source/contract/github';
import { ConfirmDialog } from '../../kit';
import { useLastNonNullValue } from '../../kit/use-last-value';

/** The part of a failure response that contains the files to ask about. */
type FilesToConfirm = UserFilesToConfirm & UncommittedFilesToConfirm & FolderQuestion;

type Question = FilesToConfirm & {
  /** Called with the user's answer, or with null if the user cancels. */
  answer(choice: UserFilesDecision | null): void;
};

function listNames(names: readonly string[]): string {
  const others = names.length - MAX_NAMES_IN_QUESTION;
  const listedNames = names.slice(0, MAX_NAMES_IN_QUESTION).join(', ');
  return others > 0 ? `${listedNames} and ${others} more` : listedNames;
}

/** Describes the files that the user has changed in the project folder, and the user's unpushed commits. */
function describeFolder({ ownFiles = [], ownCommits }: FilesToConfirm): string {
  const changesToPush = `This chat has no changes yet. If you sync now, Vostrel commits and pushes the changes in your project folder: ${listNames(ownFiles)}.`;
  if (!ownCommits) return changesToPush;
  const { branch, subjects } = ownCommits;
  const commitNames = listNames(subjects.map((subject) => `“${subject}”`));
  return `${changesToPush} Syncing also pushes your commits on ${branch} that aren’t on GitHub yet: ${commitNames}.`;
}

/** Returns the title and the text of the question whether to commit files of a chat's worktree. */
function getWorktreeQuestion(files: FilesToConfirm) {
  if (files.uncommittedFiles) {
    return {
      title: 'Include uncommitted files?',
      description: `These files aren’t committed yet: ${listNames(files.uncommittedFiles)}. If you leave them out, they stay uncommitted and aren’t pushed.`,
    };
  }
  return {
    title: 'Include your files in the commit?',
    description: `${describeUserFilesInCommit(files, listNames)} If you leave these files out, your other chats won’t commit them either.`,
  };
}

/**
 * Returns a function that asks the user whether to commit their own changes, or files that they have left uncommitted,
 * together with the changes of the chat.
 */
export function useAskToCommitUserChanges(): {
  ask(files: FilesToConfirm): Promise<UserFilesDecision | null>;
  dialog: ReactNode;
} {
  const [question, setQuestion] = useState<Question | null>(null);
  const shownQuestion = useLastNonNullValue(question ?? undefined);
  const waiting = useRef<Question | null>(null);
  // When the component is unmounted, closes the question that the user hasn't answered yet, so that the question's
  // promise resolves to null.
  useEffect(() => () => waiting.current?.answer(null), []);

  const ask = (files: FilesToConfirm): Promise<UserFilesDecision | null> =>
    new Promise((resolve) => {
      const newQuestion: Question = {
        ...files,
        answer(choice) {
          waiting.current = null;
          setQuestion(null);
          resolve(choice);
        },
      };
      waiting.current = newQuestion;
      setQuestion(newQuestion);
    });

  const askedFiles: FilesToConfirm = shownQuestion ?? {};
  const names = askedFiles.uncommittedFiles ?? askedFiles.ownFiles ?? [];
  const answer = shownQuestion?.answer;
  const answerWith = (takesAlong: boolean) => () => answer?.({ names, takesAlong });
  const common = { open: question !== null, intent: 'primary' as const };
  const dialog = askedFiles.isProjectFolder ? (
    <ConfirmDialog
      {...common}
      title="Commit and push your own changes?"
      description={describeFolder(askedFiles)}
      confirmLabel="Commit and sync"
      onCancel={() => answer?.(null)}
      onConfirm={answerWith(true)}
    />
  ) : (
    <ConfirmDialog
      {...common}
      {...getWorktreeQuestion(askedFiles)}
      secondaryActionLabel="Leave out"
      onSecondaryAction={answerWith(false)}
      confirmLabel="Include"
      onCancel={() => answer?.(null)}
      onConfirm={answerWith(true)}
    />
  );
  return { ask, dialog: shownQuestion ? dialog : null };
}
