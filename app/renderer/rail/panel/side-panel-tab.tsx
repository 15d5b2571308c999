import { X } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import { type AnimatedIconProps, Icon, OverflowTooltip } from '../../kit';

export interface SidePanelTabProps {
  instanceId: string;
  label: string;
  icon: ComponentType<AnimatedIconProps>;
  badge?: ReactNode;
  /** Stands in the icon's place. */
  picture?: string | null;
  isActive: boolean;
  onSelect(): void;
  onClose(): void;
}

export function SidePanelTab({
  instanceId,
  label,
  icon: TabIcon,
  badge,
  picture,
  isActive,
  onSelect,
  onClose,
}: SidePanelTabProps) {
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isActive}
      aria-keyshortcuts="Delete"
      data-side-panel-tab-instance-id={instanceId}
      onClick={onSelect}
      onKeyDown={({ key }) => {
        if (key === 'Delete') onClose();
      }}
    >
      {picture ? (
        <img
          src={picture}
          alt=""
          className="side-panel-tab__picture"
          referrerPolicy="no-referrer"
        />
      ) : (
        <TabIcon size={16} animated={false} aria-hidden />
      )}
      <OverflowTooltip label={label} className="side-panel-tab__label">
        {label}
      </OverflowTooltip>
      {badge}
      {/* The pointer's way alone: a tab holds no further stop for the keyboard. */}
      <span
        aria-hidden="true"
        title={`Close ${label}`}
        className="right-rail-panel__tab-close"
        onClick={(event) => {
          event.stopPropagation();
          onClose();
        }}
      >
        <Icon icon={X} size={12} />
      </span>
    </button>
  );
}
