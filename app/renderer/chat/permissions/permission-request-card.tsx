/*
 * Draws a permission question: who asks, what would happen, why, and the buttons for the answers.
 * The actions decide the layout: one long label stacks all buttons, and a note that is the only
 * one among them moves out of its button into the text above. A guard on the whole section holds
 * back answers that come before the user could read the question, and it starts again when the
 * question's id changes.
 */
import { Check, Hand, X } from 'lucide-react';
import { type HTMLAttributes, type ReactNode, useRef } from 'react';
import { Button, classNames, GlideMenu, HighlightedCode, Icon } from '../../kit';
import { useIgnoreEarlyClicksOnQuestion } from '../../kit/use-ignore-early-clicks';
import './permission-request-card.css';

export interface CardAction {
  id: string;
  label: string;
  /** An explanation below the label. */
  note?: string;
  /**
   * Chooses the button's class and, in a row, its variant. In a stack it chooses the default icon
   * instead, a cross for `danger` and a check mark for the others.
   */
  tone?: 'primary' | 'secondary' | 'danger';
  disabled?: boolean;
  title?: string;
  /**
   * Replaces the default icon. It shows only while the buttons are stacked.
   */
  icon?: ReactNode;
  onClick(): void;
}

interface PermissionRequestCardProps {
  /**
   * Must differ between questions. The click guard tells questions apart by it, and it is the key
   * of the box with the command, so that the box is rebuilt for a new question.
   */
  id: string;
  eyebrow?: string;
  label?: string;
  /** The person who has requested the action, or undefined if it was this user. */
  askedBy?: string;
  /** The task of the subagent that needs the permission. Absent for the chat's own agent. */
  delegatedTitle?: string;
  /** What the agent wants to change, such as a file. It is marked as a quote, because the text comes from the agent. */
  target?: string;
  command?: string;
  reason?: string;
  actions: CardAction[];
  children?: ReactNode;
}

const LONG_LABEL_WORDS = 6;
const ICON_SIZE = 20;

const VARIANTS = { primary: 'default', secondary: 'outline', danger: 'ghost' } as const;

/**
 * Counts words, so `Allow in this chat` (4) is short and `Allow all commands in this project` (6)
 * is long. Without `trim`, a blank at either end would count as one more word.
 */
const isLong = ({ label }: CardAction) => label.trim().split(/\s+/).length >= LONG_LABEL_WORDS;

/**
 * Shows the buttons of a permission request. With `stackVertical`, they are placed below each other, with a highlight
 * that follows the pointer.
 */
export function PermissionActions({
  stackVertical,
  className,
  ...attributes
}: HTMLAttributes<HTMLDivElement> & { stackVertical: boolean }) {
  const name = 'permission-request-card__actions';
  if (!stackVertical) return <div className={classNames(name, className)} {...attributes} />;
  // The selector depends on the class that `PermissionRequestCard` gives its buttons, so the two
  // must change together.
  return (
    <GlideMenu
      rowSelector=".permission-request-card__button"
      highlightClassName="u-glide-menu__highlight u-glide-menu__highlight--flush"
      className={classNames(name, `${name}--vertical`, className)}
      {...attributes}
    />
  );
}

/** Shows a permission request, and has screen readers announce it. */
export function PermissionRequestCard({
  id: question,
  eyebrow = 'Permission Needed',
  label = 'Run:',
  askedBy,
  delegatedTitle,
  target,
  command = '',
  reason,
  actions,
  children,
}: PermissionRequestCardProps) {
  const card = useRef<HTMLElement>(null);
  // `isUnread` only sets `aria-disabled`, which tells assistive technology about the delay but
  // doesn't stop a click. Ignoring the click is up to the handlers in `guard`, so they must stay
  // on an element around the buttons.
  const { isUnread, guard } = useIgnoreEarlyClicksOnQuestion(card, question);
  const stackVertical = actions.some(isLong);
  // Actions without a note add nothing here, because `flatMap` drops the empty array.
  const notes = new Set(actions.flatMap(({ note }) => note ?? []));
  // With the notes `A` and none, or `A` and `A`, the set has one entry, and `A` is shown once
  // above the buttons. With `A` and `B` there is no common note, and each button shows its own.
  const [commonNote] = notes.size === 1 ? notes : [];
  // Line breaks at the end would add empty numbered lines. Blank lines inside the command stay, so
  // that the numbers match the command.
  const lines = command.replace(/\n+$/, '').split('\n');
  return (
    <section ref={card} className="permission-request-card" aria-live="polite" {...guard}>
      <div className="permission-request-card__eyebrow">
        <Icon icon={Hand} />
        {eyebrow}
      </div>
      {askedBy && (
        <p className="permission-request-card__asker">
          <code className="permission-request-card__name">{askedBy}</code> asked for this, or took
          part in it. The action would run on your computer.
          {actions.some(({ note }) => note) &&
            ' “Allow in this chat” and “Allow in this project” apply only to requests from this person.'}
        </p>
      )}
      {delegatedTitle && (
        <p className="permission-request-card__asker">
          The background agent{' '}
          <code className="permission-request-card__name">{delegatedTitle}</code> asks for this
          permission.
        </p>
      )}
      <div className="permission-request-card__label">{label}</div>
      {(children || target || command) && (
        <div key={question} className="permission-request-card__command">
          {target && <code className="permission-request-card__target">{target}</code>}
          {children}
          {command &&
            lines.map((line, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a command never change
              <div key={index} className="permission-request-card__line">
                <span aria-hidden="true">{index + 1}</span>
                <code>
                  <HighlightedCode code={line || ' '} language="bash" />
                </code>
              </div>
            ))}
        </div>
      )}
      {reason && <p className="permission-request-card__reason">{reason}</p>}
      {commonNote && <p className="permission-request-card__reason">{commonNote}</p>}
      <PermissionActions stackVertical={stackVertical}>
        {actions.map(({ id, label, note, tone = 'secondary', icon, ...button }) => (
          <Button
            key={id}
            variant={stackVertical ? 'ghost' : VARIANTS[tone]}
            className={classNames(
              'permission-request-card__button',
              `permission-request-card__button--${tone}`,
            )}
            aria-disabled={isUnread || undefined}
            {...button}
          >
            {stackVertical &&
              (icon ?? <Icon icon={tone === 'danger' ? X : Check} size={ICON_SIZE} />)}
            {note && !commonNote ? (
              <span className="permission-request-card__answer">
                {label}
                <small title={note}>{note}</small>
              </span>
            ) : (
              label
            )}
          </Button>
        ))}
      </PermissionActions>
    </section>
  );
}
