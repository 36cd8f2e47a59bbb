/** An address at which this device may be reached in a call, as the engine found it. */
export type IceCandidate = {
  readonly type: 'host' | 'srflx' | 'prflx' | 'relay';
  readonly address: string;
  readonly port: number;
  readonly transport: string;
  readonly foundation: string;
  /** The address is a throwaway ".local" name that hides the real one. */
  readonly obfuscated: boolean;
  /** For an address seen from outside: the one on this device behind it. */
  readonly relatedAddress?: string;
  readonly relatedPort?: number;
};

export type Reachability = {
  readonly reachability: 'public' | 'symmetric' | 'nat' | 'unknown';
  readonly hosts: number;
  readonly obfuscatedHosts: number;
  readonly reflexive: number;
  readonly relayed: number;
  /** How many outside addresses one inside address has, at most. */
  readonly mappings: number;
  readonly publicAddress?: string;
};

type CandidateLine = string | { readonly candidate: string };

export type CandidateReading = {
  readonly parse: (line: CandidateLine) => IceCandidate | null;
  readonly classify: (candidates: readonly IceCandidate[]) => Reachability;
};

export type CandidateReport = {
  /** False for a line that is no candidate. */
  add(line: CandidateLine): boolean;
  readonly candidates: readonly IceCandidate[];
  readonly report: Reachability;
};

/**
 * Gathers how this device can be reached during one call. Each call begins a new report: a laptop that was public in the
 * office is not at home, and others would choose it in vain to pass their calls on.
 */
export function createCandidateReport({ parse, classify }: CandidateReading): CandidateReport {
  const candidates: IceCandidate[] = [];
  return {
    add(line) {
      const candidate = parse(line);
      if (candidate) candidates.push(candidate);
      return candidate !== null;
    },
    candidates,
    get report() {
      return classify(candidates);
    },
  };
}

/** Four runs of digits. Each may still be above 255. */
export const IPV4_PATTERN = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/;

/** Outside addresses with the same key belong to one address of this device. */
export const reflexiveMappingKey = ({ relatedAddress, relatedPort, foundation }: IceCandidate): string =>
  relatedAddress === undefined ? `foundation:${foundation}` : `${relatedAddress}:${relatedPort ?? ''}`;
