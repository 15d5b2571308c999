import { PersonAvatar } from '../../identity/person-avatar';
import { ShortcutTooltip } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  type RosterMember,
  useConversationRoster,
} from '../../services/placement/use-conversation-roster';

const MAX_SHOWN = 3;

/** Shows the participants of a shared chat. */
export function CollaboratorAvatarStack({ conversation }: { conversation: Conversation | null }) {
  const participants = useConversationRoster(conversation);
  if (participants.length < 2) return null;
  const nameOf = ({ userId, label }: RosterMember) =>
    userId === conversation?.user_id ? `${label} (Host)` : label;
  const hidden = participants.slice(MAX_SHOWN);

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms
    <div role="group" aria-label={`${participants.length} participants`} className="avatar-stack">
      {participants.slice(0, MAX_SHOWN).map((participant) => (
        <ShortcutTooltip key={participant.userId} label={nameOf(participant)}>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users need the focus here to see the tooltip */}
          <span role="img" tabIndex={0} aria-label={nameOf(participant)}>
            <PersonAvatar name={participant.label} seed={participant.email} />
          </span>
        </ShortcutTooltip>
      ))}
      {hidden.length > 0 && (
        <ShortcutTooltip label={hidden.map(nameOf).join(', ')}>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users need the focus here to see the tooltip */}
          <span role="img" tabIndex={0} aria-label={`${hidden.length} more participants`}>
            <span aria-hidden="true" className="avatar">
              +{hidden.length}
            </span>
          </span>
        </ShortcutTooltip>
      )}
    </div>
  );
}
