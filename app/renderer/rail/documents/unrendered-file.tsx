/*
 * Tells the user why a file has no preview, and leaves the next step to callbacks: opening it in
 * another program, or trying again if the caller passes `onRetry`.
 */
import { File } from 'lucide-react';
import { Button, Icon } from '../../kit';
import { formatFileSize } from '../../kit/file-size';
import { getLabelsForOperatingSystem } from '../../services/platform/system-terms';

interface UnrenderedFileProps {
  name: string;
  reason?: string | null;
  size: number | null;
  onRetry?: (() => void) | null;
  onOpenElsewhere(): void;
}

/** Shown instead of a file that can't be previewed. Offers to open it in another program. */
export function UnrenderedFile({
  name,
  reason,
  size,
  onRetry,
  onOpenElsewhere,
}: UnrenderedFileProps) {
  // An empty reason, which `findTextPreviewProblem` returns for binary files, selects the general
  // sentence just as null does. The size is left out only when it is null, so a file of 0 bytes
  // still shows one.
  const text = reason
    ? `Vostrel could not render this file: ${reason}`
    : 'This file type cannot be rendered safely in Vostrel.';
  return (
    <div className="unrendered-file">
      <Icon icon={File} size={24} />
      <h3>{name}</h3>
      <p>{size === null ? text : `${text} • ${formatFileSize(size)}`}</p>
      <div className="unrendered-file__actions">
        {onRetry && (
          <Button variant="outline" size="sm" onClick={onRetry}>
            Retry preview
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={onOpenElsewhere}>
          {getLabelsForOperatingSystem().openFile(name)}
        </Button>
      </div>
    </div>
  );
}
