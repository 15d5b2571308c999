/*
 * Shows up to two trays above the composer: the queued messages and the agent's plan. On each
 * render, `ComposerTray` builds the list of trays that have something to show and picks the
 * selected one. Tabs appear only if there are two. `usePlanVisibility` decides whether the plan is
 * visible, leaving or hidden, and the tray renders nothing when neither tray is left. The actions
 * on a queued message are passed through to its row.
 */
import { ListChecks, ListEnd } from 'lucide-react';
import { useState } from 'react';
import type { AttachmentSource } from '../../attachments/composer-attachment';
import type {
  QueuedMessageView,
  ResolvedAuthor,
  TodoPlan,
} from '../../conversation/thread/chat-thread';
import { classNames } from '../../kit';
import { ComposerTrayCard } from './composer-tray-card';
import { PlanStepRow } from './plan-step-row';
import { QueuedMessageRow } from './queued-message-row';
import { usePlanVisibility } from './use-plan-visibility';
import './composer-tray.css';

interface ComposerTrayProps {
  queuedMessages: readonly QueuedMessageView[];
  plan: TodoPlan | null;
  /**
   * Part of the key that identifies a plan, so equal revision keys in two chats count as different
   * plans.
   */
  chatSessionKey: string;
  /** Whether the agent created this revision of the plan while the chat was open ("live"), or earlier ("history"). */
  planProvenance?: 'live' | 'history';
  isTurnRunning: boolean;
  isSteerReady: boolean;
  activeSteerTargetId: string | null;
  /** Returns the name and avatar of a prompt's author. Only set in shared chats. */
  resolveAuthor?(authorId: string): ResolvedAuthor;
  attachmentPreview?: Pick<AttachmentSource, 'resolveAttachment' | 'loadAttachmentContent'>;
  onSteerQueuedMessage(message: QueuedMessageView): void;
  onDeleteQueuedMessage?(message: QueuedMessageView): void;
}

interface Tray {
  id: 'queued' | 'plan';
  /**
   * The tab shows the label followed by the count in parentheses, such as "Plan (1/2)".
   */
  label: string;
  count: string;
}

function ComposerTrayTabs({
  trays,
  selected,
  onSelect,
}: {
  trays: Tray[];
  /**
   * Must be an object from `trays`, not a copy, because the tabs compare it by identity.
   */
  selected: Tray;
  onSelect(id: Tray['id']): void;
}) {
  return (
    <div className="u-chat-tray__tabs" role="tablist" aria-label="Composer trays">
      {trays.map((tray) => (
        <button
          key={tray.id}
          type="button"
          role="tab"
          aria-selected={tray === selected}
          tabIndex={tray === selected ? 0 : -1}
          onClick={() => onSelect(tray.id)}
          onKeyDown={({ key, currentTarget }) => {
            if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
            // There are at most two trays, so the left and right arrow keys both move to the other one.
            const otherTray = trays.find((candidate) => candidate !== tray);
            // Does nothing if there is no other tray to move to.
            if (!otherTray) return;
            onSelect(otherTray.id);
            // One of two tabs has only a next sibling and the other only a previous one, so this
            // finds the other tab from either side.
            const otherTab =
              currentTarget.nextElementSibling ?? currentTarget.previousElementSibling;
            // Only the selected tab can be reached with the Tab key, so the focus has to move
            // along with the selection. This works before the next render, because a `tabIndex` of
            // -1 still allows focus from code.
            (otherTab as HTMLElement).focus();
          }}
        >
          {tray.label} <span>({tray.count})</span>
        </button>
      ))}
    </div>
  );
}

const unfinishedPlanTooltip = ({ fromEarlierPrompt }: TodoPlan) =>
  fromEarlierPrompt
    ? 'From an earlier request. Nothing is working on it until the agent continues it.'
    : 'The last answer ended before these steps were done. Ask the agent to continue it.';

/**
 * Shows the steps of the agent's plan as a collapsible list. With `standsAlone`, the list shows its name, because there
 * are no tabs above it.
 */
function PlanCard({
  plan,
  isActive,
  standsAlone,
}: {
  plan: TodoPlan;
  /**
   * Whether the running turn is working on this plan. False for a plan from an earlier prompt,
   * even while a turn runs.
   */
  isActive: boolean;
  standsAlone: boolean;
}) {
  // With 1 of 2 steps done and no turn working on them, the badge says "Unfinished". While the
  // agent works, the same plan has no such badge.
  const isUnfinished = !isActive && plan.completedCount < plan.totalCount;
  // "Unfinished" replaces this badge, because the card has room for one.
  const defaultBadge = standsAlone ? 'Plan' : undefined;
  return (
    <ComposerTrayCard
      icon={ListChecks}
      title={plan.intentSummary || 'Plan'}
      summary={`${plan.completedCount} out of ${plan.totalCount} Completed`}
      badge={isUnfinished ? 'Unfinished' : defaultBadge}
      badgeTooltip={isUnfinished ? unfinishedPlanTooltip(plan) : undefined}
      isInactive={!isActive}
      opensAtFirst={false}
    >
      <ol className="u-chat-tray__body">
        {plan.items.map((item, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: steps have no ID, only their position in the plan
          <PlanStepRow key={index} item={item} isActive={isActive} />
        ))}
      </ol>
    </ComposerTrayCard>
  );
}

/** Shows the queued messages, and the plan that the agent is working on. */
export function ComposerTray({
  queuedMessages,
  plan,
  chatSessionKey,
  planProvenance = 'history',
  isTurnRunning,
  resolveAuthor,
  onSteerQueuedMessage,
  onDeleteQueuedMessage,
  ...row
}: ComposerTrayProps) {
  // Stays as chosen when that tray disappears, so the tray is selected again if it comes back.
  const [chosen, setChosen] = useState<Tray['id']>('queued');
  const queuedCount = queuedMessages.length;
  // Called before the early return below, as hooks must run on every render. A plan without steps
  // (0 of 0) doesn't count as finished. JSON keeps the two parts of the key apart, which plain
  // joining wouldn't guarantee.
  const planPhase = usePlanVisibility({
    planKey: plan && JSON.stringify([chatSessionKey, plan.revisionKey]),
    isFinished: plan !== null && plan.totalCount > 0 && plan.completedCount === plan.totalCount,
    existedBeforeChatOpened: planProvenance === 'history',
    hasQueuedPrompts: queuedCount > 0,
  });

  // The order matters: it sets the order of the tabs, and the first tray is the fallback for the
  // selection.
  const trays: Tray[] = [];
  if (queuedCount > 0) trays.push({ id: 'queued', label: 'Queued', count: String(queuedCount) });
  // A plan in the "exiting" phase is still listed, so that it stays on screen while it leaves.
  if (plan && planPhase !== 'hidden') {
    trays.push({ id: 'plan', label: 'Plan', count: `${plan.completedCount}/${plan.totalCount}` });
  }
  // If the user chose the plan and it's now hidden, this selects the queue. If only a plan exists,
  // it's selected although 'queued' is the initial choice.
  const selected = trays.find(({ id }) => id === chosen) ?? trays[0];
  if (!selected) return null;
  const isExiting = planPhase === 'exiting';
  return (
    <div
      className={classNames('u-chat-tray', isExiting && 'u-chat-tray--standalone-plan-exiting')}
      data-plan-exit={isExiting ? 'down' : undefined}
    >
      {trays.length > 1 && (
        <ComposerTrayTabs trays={trays} selected={selected} onSelect={setChosen} />
      )}
      {selected.id === 'queued' && (
        <ComposerTrayCard
          key="queued"
          icon={ListEnd}
          title={`${queuedCount} Queued message${queuedCount === 1 ? '' : 's'}`}
          opensAtFirst
        >
          <ul className="u-chat-tray__body">
            {queuedMessages.map((message) => (
              <QueuedMessageRow
                key={message.clientMessageId}
                item={message}
                author={resolveAuthor?.(message.authorId) ?? null}
                onSteer={onSteerQueuedMessage}
                onDelete={onDeleteQueuedMessage}
                {...row}
              />
            ))}
          </ul>
        </ComposerTrayCard>
      )}
      {selected.id === 'plan' && plan && (
        <PlanCard
          plan={plan}
          isActive={isTurnRunning && !plan.fromEarlierPrompt}
          standsAlone={trays.length === 1}
        />
      )}
    </div>
  );
}
