export { createModuleThatForwardsActionsToHost } from './host-actions';
