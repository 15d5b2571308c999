export { closeApplicationServices } from './close-services';
export { createApplicationServices } from './create-services';
export { QUIT_ORDER } from './quit-order';
export { SERVICES } from './start-order';
