/*
 * Shows an agent's file as a row with an icon, a name, details and the buttons that apply to it.
 * The kind of preview, derived from the path and MIME type, decides whether the card offers to
 * open the file in another application. The parent does the actual opening through `onOpen` and
 * `onOpenWith`; the card itself only keeps the error of the last failed `onOpenWith`.
 */
import { ArrowUpRight, Code, FileText, ScrollText } from 'lucide-react';
import { useState } from 'react';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import { fileKindFromPath, fileKindIcons } from '../../identity/file-kind';
import { previewKindFor } from '../../identity/preview-kind';
import { Button, Icon } from '../../kit';
import { formatFileSize } from '../../kit/file-size';
import { getLabelsForOperatingSystem } from '../../services/platform/system-terms';
import { hasSelectionIn } from '../has-selection-in';
import { FilePath } from './file-path';
import './inline-file-card.css';

/**
 * The badge for artifact types without an entry below. Within this module, the name hides the
 * browser's global `document`.
 */
const document = { label: 'DOC', icon: FileText };
const artifactBadges: Partial<Record<string, typeof document>> = {
  prd: { label: 'PRD', icon: ScrollText },
  td: { label: 'TD', icon: Code },
};

export interface InlineFileCardProps {
  artifactType: string;
  /**
   * Without a path, the card shows a name made from the badge and title, and offers no other
   * application.
   */
  path?: string;
  /**
   * Used only if there is no path, as is `titlePrefix`.
   */
  title?: string;
  titlePrefix?: string;
  mimeType?: string;
  size?: number;
  selectionBlockId?: string;
  onOpen?(): void;
  /** Opens the file in another application. */
  onOpenWith?(): Promise<void>;
}

const failureOf = (name: string, error: unknown) => {
  // Values that aren't errors, and errors with a blank message, give an empty string, so that
  // "Details:" is left out.
  const message = error instanceof Error ? error.message.trim() : '';
  return (
    `Couldn’t open ${name} in another application. The file is still saved. ` +
    'Open it in Preview and save a copy, or install an application that supports this file type.' +
    (message && ` Details: ${message}`)
  );
};

/** Shows a file that an agent has created, as one row. */
export function InlineFileCard({
  artifactType,
  path = '',
  title,
  titlePrefix,
  mimeType,
  size,
  selectionBlockId,
  onOpen,
  onOpenWith,
}: InlineFileCardProps) {
  const [error, setError] = useState<string | null>(null);
  const badge = artifactBadges[artifactType] ?? document;
  const kind = path
    ? previewKindFor({ filename: path, mimeType, mimeTypeIsVerified: true })
    : 'unknown';
  // For example, `PRD — Drafts` for the type `prd` with the title `Drafts`. A `titlePrefix`
  // replaces the badge's label.
  const name = path || `${titlePrefix || badge.label} — ${title || 'Document'}`;
  // Entries that don't apply are false and are filtered out before joining. Checking the type of
  // `size` rather than its truthiness keeps the size of an empty file.
  const meta = [
    kind !== 'unknown' && kind.toUpperCase(),
    typeof size === 'number' && formatFileSize(size),
  ];
  const openText = getLabelsForOperatingSystem().openFile(path);
  // Null unless the file has a path, no known preview and a handler. The button is rendered only
  // if this is a function.
  const openWith =
    kind === 'unknown' && path && onOpenWith
      ? () => {
          // Removes the message of an earlier attempt, so that it isn't mistaken for the result of
          // this one.
          setError(null);
          onOpenWith().catch((cause) => setError(failureOf(name, cause)));
        }
      : null;

  // The name covers the clickable area of the “Open” button, so that its text can be selected. Clicks on the name must
  // therefore open the file themselves.
  const openOnClick = onOpen && {
    onClick: (event: { currentTarget: Element }) => {
      // Releasing the mouse after selecting text also causes a click, which must not open the
      // file.
      if (!hasSelectionIn(event.currentTarget)) onOpen();
    },
  };

  return (
    <div className="file-card">
      <span className="trace-row__node">
        <Icon icon={path ? fileKindIcons[fileKindFromPath(path)] : badge.icon} size={16} />
      </span>
      <div className="file-card__text">
        <span
          className="file-card__name"
          {...openOnClick}
          {...(selectionBlockId &&
            getHtmlAttributesForQuotableText(selectionBlockId, 'assistant_artifact'))}
        >
          {path ? <FilePath path={path} /> : name}
        </span>
        <span className="file-card__meta">{meta.filter(Boolean).join(' ∙ ')}</span>
      </div>
      {openWith && (
        <Button variant="outline" size="sm" aria-label={`${openText}: ${name}`} onClick={openWith}>
          {openText}
        </Button>
      )}
      {onOpen ? (
        <Button
          variant="outline"
          size="sm"
          className="file-card__open"
          aria-label={`Open ${name}`}
          onClick={onOpen}
        >
          Open
        </Button>
      ) : (
        !openWith && <Icon icon={ArrowUpRight} size={16} />
      )}
      {error && (
        <p className="file-card__error" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}
