// What the application spends on a card that its agent leaves open, before the card is the user's to review.

/** Requests to close it. */
export const KB_CIERRE_CAP = 2;

/** Requests to check its work. */
export const KB_VERIFY_CAP = 1;

/** Rests between two rounds of nudges. */
export const KB_DESCANSO_MAX = 4;
