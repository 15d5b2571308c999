/*
 * Draws a link or image inside the prompt as one inline chip that can't be edited: an icon
 * followed by a name. The node's attributes supply the address and label, and the classification
 * of the address picks the icon. The tooltip and the accessible name both contain the full
 * address, because the visible text may be only the label.
 */
import { type NodeViewProps, NodeViewWrapper } from '@tiptap/react';
import { Globe, Link } from 'lucide-react';
import { useState } from 'react';
import { classNames, GitHubLogo, Icon } from '../../kit';
import { classifySmartLink, type SmartLink } from '../../services/links/smart-link';
import { useLinkFavicon } from '../../services/links/use-link-favicon';
import { getLinkOrImage, getLinkOrImageName } from './link-references';

const ICON_SIZE = 14;

function PromptLinkFavicon({ href, kind }: { href: string; kind: SmartLink['kind'] | undefined }) {
  const isOnWeb = kind === 'web' || kind === 'github';
  const favicon = useLinkFavicon(href, isOnWeb);
  // Stores the address that failed instead of a flag, so that a different favicon is still tried
  // when the link changes.
  const [failed, setFailed] = useState<string | null>(null);
  if (favicon && favicon !== failed) {
    return (
      <img
        className="prompt-link-chip__favicon"
        src={favicon}
        alt=""
        referrerPolicy="no-referrer"
        onError={() => setFailed(favicon)}
      />
    );
  }
  if (kind === 'github') return <GitHubLogo size={ICON_SIZE} aria-hidden />;
  return <Icon icon={kind === 'web' ? Globe : Link} size={ICON_SIZE} />;
}

/** A link or image within the text of a prompt. */
export function PromptLinkChip({ node, selected }: NodeViewProps) {
  const { href, label } = getLinkOrImage(node);
  const link = classifySmartLink(href);
  const text = getLinkOrImageName(node);
  // Keeps the icon and the first characters together, so that no line break separates them.
  const [start = ''] = /^\S{0,12}/u.exec(text) ?? [];
  // For the name `my notes.md`, `start` is `my` and the rest is ` notes.md`. A name without spaces
  // is split after 12 characters.
  return (
    <NodeViewWrapper
      as="span"
      className={classNames('prompt-link-chip', selected && 'is-selected')}
      contentEditable={false}
      title={href}
      role="img"
      aria-label={`${label ? text : (link?.label ?? href)}: ${href}`}
    >
      <span className="prompt-link-chip__start">
        <PromptLinkFavicon href={href} kind={link?.kind} />
        {start}
      </span>
      {text.slice(start.length)}
    </NodeViewWrapper>
  );
}
