/** A stored summary as its done line shows it. */
export const resumenSinMotivo = (summary: string): string => summary;
