import {
  type Contract,
  contract,
  type MachineContract,
  machineContract,
} from "@quillmere/schema/procedures/contract.ts";

export type Procedures = Contract & MachineContract;

/** Every procedure by its path, with the input that it takes. */
export const PROCEDURES = new Map(Object.entries({ ...contract, ...machineContract }));
