/*
 * Turns a permission prompt into the props of a `PermissionRequestCard`, with a button for each
 * allowing choice and a deny button last. A prompt with a patch or without a command is drawn as
 * description, target and diff, and any other prompt as its command. The parent keeps the state:
 * it passes in the chosen answer, and clicks go back to it through `onSelect` and `onDeny`.
 */
import { showInvisibleCharacters } from '../../../../base/common/invisible-characters';
import type { PermissionChoice, PermissionPrompt } from '../../../shared/permission-prompt';
import { DENY_ID, DENY_LABEL } from '../../conversation/permissions/open-question';
import { DiffBody } from '../../transcript/files/diff-viewer';
import { revealInvisibleCharactersInDiff } from './invisible-patch-characters';
import { type CardAction, PermissionRequestCard } from './permission-request-card';

interface PermissionPromptCardProps {
  prompt: PermissionPrompt;
  /**
   * The id of the button to disable: a `choiceId`, or `DENY_ID` after a denial. Null disables
   * none.
   */
  selectedChoiceId?: string | null;
  onSelect(choice: PermissionChoice): void;
  onDeny(): void;
}

/**
 * Finds the path for the diff's heading. Skipping `/dev/null` makes a new file take its name from
 * the `+++` line: `--- /dev/null` and `+++ b/src/x.ts` give `src/x.ts`.
 */
const CHANGED_FILE = /^(?:---|\+\+\+) (?!\/dev\/null)(?:[ab]\/)?([^\t\n]+)/m;

/** Describes which future actions the user would also allow by choosing this answer to a permission request. */
function describeGrant(
  { grantScope, pattern }: PermissionChoice,
  command: string,
): string | undefined {
  if (grantScope === 'once' || !pattern) return undefined;
  // The check for an empty command is needed because every string ends with the empty string.
  return command && pattern.endsWith(command)
    ? 'Applies only to this command'
    : showInvisibleCharacters(pattern);
}

/** Asks the user for a permission, with a button for each way to allow it and one to deny it. */
export function PermissionPromptCard({
  prompt,
  selectedChoiceId = null,
  onSelect,
  onDeny,
}: PermissionPromptCardProps) {
  const { command, description, target = '', reason, choices, patch } = prompt;
  const { requestId, askedBy, delegatedTitle } = prompt;
  const allowed = choices
    .filter(({ behavior }) => behavior === 'allow')
    .map(
      (choice): CardAction => ({
        id: choice.choiceId,
        label: showInvisibleCharacters(choice.label),
        note: describeGrant(choice, command),
        disabled: choice.choiceId === selectedChoiceId,
        onClick: () => onSelect(choice),
      }),
    );
  // The prompt's own deny choice supplies only the label. The id stays `DENY_ID`, whatever
  // `choiceId` that choice has.
  const deny: CardAction = {
    id: DENY_ID,
    label: choices.find(({ behavior }) => behavior === 'deny')?.label || DENY_LABEL,
    tone: 'danger',
    disabled: selectedChoiceId === DENY_ID,
    onClick: onDeny,
  };
  const card = {
    id: requestId,
    actions: [...allowed, deny],
    ...(askedBy && { askedBy: showInvisibleCharacters(askedBy) }),
    ...(delegatedTitle && { delegatedTitle: showInvisibleCharacters(delegatedTitle) }),
  };
  if (patch || !command) {
    const [, path = ''] = CHANGED_FILE.exec(patch ?? '') ?? [];
    return (
      <PermissionRequestCard
        {...card}
        label={`${showInvisibleCharacters(description)}${target && ':'}`}
        target={showInvisibleCharacters(target)}
        reason={showInvisibleCharacters(reason)}
      >
        {patch && <DiffBody diff={{ path, patch: revealInvisibleCharactersInDiff(patch) }} />}
      </PermissionRequestCard>
    );
  }
  // Whether the command begins with the text of the description. If so, the description is left out.
  const isRepeated = target !== '' && command.startsWith(target);
  // A given reason wins. Otherwise description and target explain the command, unless the command
  // already begins with the target.
  const explanation = reason || (isRepeated ? '' : `${description} ${target}`.trim());
  return (
    <PermissionRequestCard
      {...card}
      command={showInvisibleCharacters(command)}
      reason={showInvisibleCharacters(explanation)}
    />
  );
}
