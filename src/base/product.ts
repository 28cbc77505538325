export const APP_NAME = 'Telvano';
