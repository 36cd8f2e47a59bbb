const REGION = /^[a-z]{2,3}(_[A-Z]{2})?(?=[.@]|$)/;

/** The region by whose habits the person wants to read times, such as "de_AT". Null where none is chosen. */
export const chosenRegion = ({ LC_ALL, LC_TIME, LANG }: NodeJS.ProcessEnv): string | null =>
  REGION.exec(LC_ALL || LC_TIME || LANG || '')?.[0] ?? null;
