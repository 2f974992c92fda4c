"""The installed library as an application's developer uses it: the headers, and the first application of README.md."""
import concurrent.futures, glob, os, re, subprocess, sys, tempfile, unittest
from pathlib import Path

BUILD = os.path.abspath(sys.argv[1])
README = Path(__file__).resolve().parent.parent / "README.md"
SANITIZER = re.search(r"^AA_SANITIZE:\w+=(\w+)", Path(BUILD, "CMakeCache.txt").read_text(), re.M)


class Install(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(folder.cleanup)
        cls.folder, cls.prefix = folder.name, f"{folder.name}/P"
        subprocess.run(["cmake", "--install", BUILD, "--prefix", cls.prefix], check=True, stdout=subprocess.DEVNULL)

    def test_every_header_stands_alone_in_c_and_cpp(self):
        def complaints(job):
            header, language = job
            done = subprocess.run(["g++", "-x", language[0], f"-std={language[1]}", "-Wall", "-Wextra", "-pedantic",
                                   "-Werror", "-fsyntax-only", f"-I{self.prefix}/include/qox", "-"],
                                  input=f'#include "{header}"\n', capture_output=True, text=True)
            return done.stderr

        headers = sorted(os.listdir(f"{self.prefix}/include/qox"))
        self.assertIn("AaSysCom.h", headers)
        jobs = [(header, language) for header in headers for language in (("c", "c11"), ("c++", "c++17"))]
        with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
            self.assertEqual("", "".join(pool.map(complaints, jobs)))

    def test_the_examples_need_nothing_else(self):
        examples = glob.glob(f"{self.prefix}/share/doc/qox/examples/*.cpp")
        self.assertTrue(examples)
        subprocess.run(["g++", "-std=c++17", "-Wall", "-Wextra", "-Werror", "-fsyntax-only", f"-I{self.prefix}/include/qox", *examples],
                       check=True)

    def test_the_pages_lead_to_each_other(self):
        pages = list(Path(self.prefix, "share/doc/qox").rglob("*.md"))
        self.assertGreater(len(pages), 10)
        links = [page.parent / link for page in pages for link in re.findall(r"\]\(([^)#:]+)", page.read_text())]
        self.assertEqual([], [link for link in links if not link.exists()])

    def test_the_board_s_header_is_c99(self):
        subprocess.run(["gcc", "-std=c99", "-pedantic", "-Wall", "-Wextra", "-Werror", "-fsyntax-only",
                        f"{self.prefix}/include/qox/pexo.h"], check=True)

    def test_nothing_of_the_standard_library_is_exported(self):
        for library in ("libQOX.so.1", "libpexo.so"):
            names = subprocess.check_output(["nm", "-DCj", "--defined-only", f"{self.prefix}/lib/{library}"], text=True)
            # Our own functions may have std types as arguments.
            self.assertEqual([], re.findall(r"^(?:[\w *&]* )?(?:std|__gnu_cxx)::.*", names, re.M))

    def test_cmake_finds_it(self):
        project = Path(self.folder, "project")
        project.mkdir()
        (project / "main.c").write_text('#include "AaShm.h"\n#include "QoxApplication.h"\nint main(void) { return !AaGpuHelpersSharedObjectGetCeName(); }')
        (project / "CMakeLists.txt").write_text("""cmake_minimum_required(VERSION 3.16)
            project(Mine C)
            find_package(QOX 1.0 REQUIRED)
            set(CMAKE_C_STANDARD 11)
            set(CMAKE_C_EXTENSIONS OFF)
            add_executable(mine main.c)
            target_link_libraries(mine QOX::QOX)""")
        flags = f"-fsanitize={SANITIZER[1]}" if SANITIZER else ""
        done = subprocess.run(f"cmake -G Ninja -DCMAKE_PREFIX_PATH={self.prefix} -DCMAKE_C_FLAGS={flags} . && ninja"
                              " && ./mine && readelf -d mine", shell=True, cwd=project, capture_output=True, text=True)
        self.assertIn("[libQOX.so.1]", done.stdout, done.stderr)

    def test_the_first_application_builds_and_runs_as_described(self):
        readme = README.read_text()
        Path(self.folder, "hello.cpp").write_text(re.search(r"```cpp\n(.*?)```", readme, re.S)[1])
        build = re.search(r"^    (g\+\+ .*hello\.cpp.*)$", readme, re.M)[1]
        run = re.search(r"^    (P/bin/qoxrun \./hello)\b", readme, re.M)[1]
        if SANITIZER:
            build += f" -fsanitize={SANITIZER[1]}"
        done = subprocess.run(f"{build} && {run}", shell=True, cwd=self.folder, capture_output=True, text=True,
                              env={**os.environ, "ASAN_OPTIONS": "detect_stack_use_after_return=1"})
        self.assertEqual(("hello\n", 0), (done.stdout, done.returncode), done.stderr)


if __name__ == "__main__":
    unittest.main(argv=sys.argv[:1])
