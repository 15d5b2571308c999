import { useEffect, useRef, useState } from 'react';
import type {
  OwnFilesAnswer,
  OwnFilesQuestion,
} from '../../../features/project-source/contract/git-actions';
import type { FolderQuestion } from '../../../features/project-source/contract/github';
import { ConfirmDialog } from '../../kit';
import { useLastShown } from '../../kit/use-last-shown';

/** So many names can be read; git itself has taken more along than anybody reads. */
const MOST_NAMES = 60;

type AskedFiles = { ownFiles: string[] } & OwnFilesQuestion & FolderQuestion;

type Question = AskedFiles & {
  /** Null when the user wants nothing to happen. */
  answer(said: OwnFilesAnswer | null): void;
};

function listNames(names: readonly string[]): string {
  const others = names.length - MOST_NAMES;
  const shown = names.slice(0, MOST_NAMES).join(', ');
  return others > 0 ? `${shown} and ${others} more` : shown;
}

/** In the project's own folder all is his. */
function tellOfFolder({ ownFiles, ownCommits }: AskedFiles): string {
  const files = `This chat has changed nothing yet. Syncing commits and sends what you have changed in your project folder: ${listNames(ownFiles)}.`;
  if (!ownCommits) return files;
  const { branch, subjects } = ownCommits;
  const named = listNames(subjects.map((subject) => `“${subject}”`));
  return `${files} It also sends what you have committed on ${branch} and GitHub lacks: ${named}.`;
}

/** With a chat's work come files from there. */
function tellOfFiles({ ownFiles, reworkedFiles = [] }: AskedFiles): string {
  const isReworked = new Set(reworkedFiles);
  const untouched = ownFiles.filter((name) => !isReworked.has(name));
  return [
    untouched.length > 0 &&
      `They came from your project folder, and this chat hasn't changed them: ${listNames(untouched)}.`,
    reworkedFiles.length > 0 &&
      `You have never committed these, and this chat has changed or moved them: ${listNames(reworkedFiles)}.`,
    'What you leave out stays out of your other chats, too.',
  ]
    .filter(Boolean)
    .join(' ');
}

/** Asks before files that the user himself has begun are committed for others. */
export function useOwnFilesQuestion() {
  const [question, setQuestion] = useState<Question | null>(null);
  const shown = useLastShown(question ?? undefined);
  const waiting = useRef<Question | null>(null);
  // Whoever asked for a place that is left must not wait for ever.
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
  const say = (takesAlong: boolean) => () => answer?.({ names, takesAlong });
  const common = { open: question !== null, intent: 'primary' as const };
  const dialog = asked.isProjectFolder ? (
    <ConfirmDialog
      {...common}
      title="Commit your project folder first?"
      description={tellOfFolder(asked)}
      confirmLabel="Commit and sync"
      onCancel={() => answer?.(null)}
      onConfirm={say(true)}
    />
  ) : (
    <ConfirmDialog
      {...common}
      title="Take your own files along?"
      description={tellOfFiles(asked)}
      secondaryActionLabel="Leave out"
      onSecondaryAction={say(false)}
      confirmLabel="Take along"
      onCancel={() => answer?.(null)}
      onConfirm={say(true)}
    />
  );
  return { ask, dialog: shown ? dialog : null };
}
