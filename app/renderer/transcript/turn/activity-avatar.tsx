import { projectGradientForName, projectGradientStyle } from '../../identity/project-gradient';
import { Avatar, classNames, Icon, type IconGlyph } from '../../kit';
import './activity-avatar.css';

const ICON_SIZE = 18;

interface ActivityAvatarProps {
  icon: IconGlyph;
  /** The ID of the task or agent, which determines the colors. */
  seed: string;
  className?: string;
}

/** A colored icon that represents a background task or agent. */
export const ActivityAvatar = ({ icon, seed, className }: ActivityAvatarProps) => (
  <Avatar
    aria-hidden="true"
    className={classNames('activity-avatar', className)}
    style={projectGradientStyle(projectGradientForName(seed))}
  >
    <Icon icon={icon} size={ICON_SIZE} />
  </Avatar>
);
