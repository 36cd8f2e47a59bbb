export declare function makeSite(packages: string, site: string): void;
