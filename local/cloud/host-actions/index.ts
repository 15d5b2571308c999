export { createHostActionModule } from './host-actions';
