import { projectGradientForName, projectGradientStyle } from '../../identity/project-gradient';
import { Avatar, classNames, Icon, type IconGlyph } from '../../kit';
import './activity-avatar.css';

const ICON_SIZE = 18;

interface ActivityAvatarProps {
  icon: IconGlyph;
  /** The id of the task or agent, which keeps its colours. */
  seed: string;
  className?: string;
}

/** Stands for what works in the background. */
export const ActivityAvatar = ({ icon, seed, className }: ActivityAvatarProps) => (
  <Avatar
    aria-hidden="true"
    className={classNames('activity-avatar', className)}
    style={projectGradientStyle(projectGradientForName(seed))}
  >
    <Icon icon={icon} size={ICON_SIZE} />
  </Avatar>
);
