export { createHostActions } from './host-actions';
