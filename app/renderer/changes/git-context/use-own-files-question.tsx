import { useEffect, useRef, useState } from 'react';
import {
  describeOwnFiles,
  MAX_NAMES_IN_QUESTION,
  type OwnFilesAnswer,
  type OwnFilesQuestion,
} from '../../../features/project-source/contract/git-actions';
import type { FolderQuestion } from '../../../features/project-source/contract/github';
import { ConfirmDialog } from '../../kit';
import { useLastShown } from '../../kit/use-last-shown';

type AskedFiles = { ownFiles: string[] } & OwnFilesQuestion & FolderQuestion;

type Question = AskedFiles & {
  /** Called with null if the user cancels. */
  answer(said: OwnFilesAnswer | null): void;
};

function listNames(names: readonly string[]): string {
  const others = names.length - MAX_NAMES_IN_QUESTION;
  const shown = names.slice(0, MAX_NAMES_IN_QUESTION).join(', ');
  return others > 0 ? `${shown} and ${others} more` : shown;
}

/** Describes the files that the user has changed in the project folder, and their unpushed commits. */
function describeFolder({ ownFiles, ownCommits }: AskedFiles): string {
  const files = `This chat has changed nothing yet. Syncing commits and sends what you have changed in your project folder: ${listNames(ownFiles)}.`;
  if (!ownCommits) return files;
  const { branch, subjects } = ownCommits;
  const named = listNames(subjects.map((subject) => `“${subject}”`));
  return `${files} It also sends what you have committed on ${branch} and GitHub lacks: ${named}.`;
}

/** Returns a function that asks the user whether to commit their own changes together with those of the chat. */
export function useOwnFilesQuestion() {
  const [question, setQuestion] = useState<Question | null>(null);
  const shown = useLastShown(question ?? undefined);
  const waiting = useRef<Question | null>(null);
  // Closes an open question when the component is removed. Its promise then resolves to null.
  useEffect(() => () => waiting.current?.answer(null), []);

  const ask = (files: AskedFiles): Promise<OwnFilesAnswer | null> =>
    new Promise((resolve) => {
      const asked: Question = {
        ...files,
        answer(said) {
          waiting.current = null;
          setQuestion(null);
          resolve(said);
        },
      };
      waiting.current = asked;
      setQuestion(asked);
    });

  const asked: AskedFiles = shown ?? { ownFiles: [] };
  const { ownFiles: names } = asked;
  const answer = shown?.answer;
  const answerWith = (takesAlong: boolean) => () => answer?.({ names, takesAlong });
  const common = { open: question !== null, intent: 'primary' as const };
  const dialog = asked.isProjectFolder ? (
    <ConfirmDialog
      {...common}
      title="Commit your project folder first?"
      description={describeFolder(asked)}
      confirmLabel="Commit and sync"
      onCancel={() => answer?.(null)}
      onConfirm={answerWith(true)}
    />
  ) : (
    <ConfirmDialog
      {...common}
      title="Take your own files along?"
      description={`${describeOwnFiles(asked, listNames)} What you leave out stays out of your other chats, too.`}
      secondaryActionLabel="Leave out"
      onSecondaryAction={answerWith(false)}
      confirmLabel="Take along"
      onCancel={() => answer?.(null)}
      onConfirm={answerWith(true)}
    />
  );
  return { ask, dialog: shown ? dialog : null };
}
