import { X } from 'lucide-react';
import { useId } from 'react';
import { AppModal, IconButton } from '../../kit';
import { ShareDetails } from './share-details';
import type { ShareTarget } from './share-target';

interface InviteCollaboratorsModalProps {
  open: boolean;
  target: ShareTarget;
  onClose(): void;
  onMutated(): void;
}

/** A dialog for sharing a project or a chat. Render it with a new `key` for each of them. */
export function InviteCollaboratorsModal({
  open,
  target: thing,
  onClose,
  onMutated,
}: InviteCollaboratorsModalProps) {
  const headingId = useId();
  return (
    <AppModal
      open={open}
      size="md"
      className="app-modal--invite"
      labelledBy={headingId}
      onClose={onClose}
      closeOnOverlayClick
    >
      <IconButton icon={X} size={16} title="Close" className="modal-close" onClick={onClose} />
      <ShareDetails target={thing} headingId={headingId} onMutated={onMutated} />
    </AppModal>
  );
}
