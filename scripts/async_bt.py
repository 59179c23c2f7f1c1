"""A gdb command that follows a coroutine to whoever awaits it, up to the root of its task.

    cd build && gdb -p CORE -x ../scripts/async_bt.py
    (gdb) break *'NAME'       where a coroutine goes on: `nm bin/QuillmontCore | grep dial.*resume`
    (gdb) async-bt            there, the coroutine's frame is in $rdi
    (gdb) async-bt ADDRESS    later, with the $rdi of that time, while the coroutine still waits

A task that races with others is followed from its first wait on; before that, `bt` shows who began it.
"""
import gdb

# A frame begins with the function that resumes it; its promise follows, with the frame of whoever
# awaits it first.
AWAITER = 16
DEEPEST = 200


def read_pointer(address):
    pointer = gdb.lookup_type("unsigned long").pointer()
    return int(gdb.Value(address).cast(pointer).dereference())


class AsyncBacktrace(gdb.Command):
    def __init__(self):
        super().__init__("async-bt", gdb.COMMAND_STACK)

    def invoke(self, argument, _):
        frame = int(gdb.parse_and_eval(argument or "$rdi"))
        for number in range(DEEPEST):
            resume = read_pointer(frame)
            if not resume or "noop_coroutine" in gdb.execute(f"info symbol {resume}", to_string=True):
                break
            place = gdb.find_pc_line(resume)
            file = place.symtab.filename if place.symtab else "?"
            function = str(gdb.block_for_pc(resume).function).partition("<")[0]
            print(f"#{number}  {function}  at {file}:{place.line}")
            frame = read_pointer(frame + AWAITER)


AsyncBacktrace()
